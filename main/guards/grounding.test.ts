/*
 * Checks the clock block, the recognition of questions about persons, the prompt patterns for
 * identity and freshness, and the web addresses drawn from search results. Moments, zones and tool
 * outputs are given as fixed values, so the cases need neither the current time nor a network.
 */
import { expect, test } from 'vitest';
import { authorizedUrlsFromRetrievalOutput, normalizeAuthorizedWebUrl } from './authorized-web-lineage.ts';
import {
  academicPersonSearchSubject,
  inferWebFreshness,
  isAcademicPersonCountFollowUp,
  isSelfIdentityQuestion,
  runtimeGroundingContext,
  shouldVerifyAcademicPerson,
} from './grounding.ts';

test('the clock block is local to its zone, or to UTC for an unknown one', () => {
  // Tokyo is nine hours ahead, so 15:30 UTC is 00:30 on the next day: date and weekday have to
  // move along with the hour.
  const moment = new Date('2025-03-06T15:30:00.000Z');
  expect(runtimeGroundingContext(moment, 'Asia/Tokyo')).toContain(
    '- 当地日期：2025-03-07（星期五）\n- 当地时间：00:30:00\n- IANA 时区：Asia/Tokyo\n- UTC 时刻：2025-03-06T15:30:00.000Z',
  );
  expect(runtimeGroundingContext(moment, 'Nowhere')).toContain('15:30:00\n- IANA 时区：UTC');
});

// The two expectations are independent: the first row names a subject and still asks for no
// verification.
test.each([
  ['请问张三是谁', '张三', false],
  ['作者王五和“李四”是不是同事', '李四', true],
  ['中国农业大学张福锁教授发表了多少篇论文', '张福锁', true],
  ['查一下欧阳明的论文', '欧阳明', false],
  ['约翰·史教授是谁', '约翰·史', true],
  ['这篇论文的作者是谁', undefined, false],
  ['分析论文中产量与施氮量的关系', undefined, false],
  ['帮我润色硕士学位论文', undefined, false],
  ['确认方法是不是正确', undefined, false],
])('%s names %s', (prompt, subject, asksAboutPerson) => {
  expect([academicPersonSearchSubject(prompt), shouldVerifyAcademicPerson(prompt)]).toEqual([subject, asksAboutPerson]);
});

test('whole-prompt questions and freshness', () => {
  expect(['你是谁？', '你是谁开发的'].map(isSelfIdentityQuestion)).toEqual([true, false]);
  expect(['他发表了多少篇论文？', '张三发了几篇'].map(isAcademicPersonCountFollowUp)).toEqual([true, false]);
  // '今天最新' fits both the day and the month pattern; day is tried first and wins.
  expect(['最新', '今天最新', '氮'].map(inferWebFreshness)).toEqual(['month', 'day', 'any']);
});

test('only the fields of a search result authorise an address', () => {
  const authorized = (tool: string, output: object) => [
    ...authorizedUrlsFromRetrievalOutput(tool, JSON.stringify(output)),
  ];
  // The address inside the abstract must not appear below, and '1/a' yields nothing as a DOI,
  // though that record's own url does.
  const formalRecords = [
    { doi: 'https://dx.doi.org/10.1000/a', abstract: 'https://evil.cn' },
    { doi: '1/a', url: 'https://B.cn#x' },
  ];
  expect(authorized('research_search', { formalRecords })).toEqual([
    'https://api.crossref.org/works/10.1000%2Fa',
    'https://doi.org/10.1000/a',
    'https://b.cn/',
  ]);
  // The final address of a page that was not read successfully stays out.
  const records = [{ url: 'https://a.cn/1', page: { ok: false, finalUrl: 'https://evil.cn' } }];
  expect(authorized('web_search', { records })).toEqual(['https://a.cn/1']);
  // One DOI gives two addresses, as above, so 300 records offer 600 against the limit of 256.
  const many = Array.from({ length: 300 }, (_, n) => ({ doi: `10.1000/${n}` }));
  expect(authorized('research_search_batch', { formalRecords: many })).toHaveLength(256);
  expect(normalizeAuthorizedWebUrl('ftp://a.cn')).toBeUndefined();
});
