/*
 * Puts each prompt to both guards at once. The second needs no name in the prompt, so a question
 * about "他" fails the first and passes the second.
 */
import { expect, test } from 'vitest';
import { asksAboutScholar, shouldVerifyAcademicPerson } from './academic-person.ts';

test.each([
  ['张三是谁', false, false],
  ['张三是谁？他发表过哪些论文', true, true],
  ['王五的导师是不是李四', true, true],
  ['查一下李明与张伟教授的合作', true, true],
  ['检索花生与土壤酸化的关系', false, false],
  ['张三的导师是我，帮我写推荐信', false, false],
  ['第一作者是谁', false, true],
  ['他的导师是谁', false, true],
  ['核实高产与密度是不是有关', false, false],
])('%s asks about a named scholar: %s; about one named earlier: %s', (prompt, named, namedEarlier) => {
  expect([shouldVerifyAcademicPerson(prompt), asksAboutScholar(prompt)]).toEqual([named, namedEarlier]);
});
