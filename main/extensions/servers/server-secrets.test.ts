import { expect, test } from 'vitest';
import { answerWithoutCredentials } from './server-secrets.ts';

test("an answer keeps everything but the server's credentials, however deep they lie", () => {
  const answer = JSON.parse(
    '{"text":"key sk-0123456789abcdef, cut sk-0123456789a","__proto__":[1,null,{"a":"sk-0123456789abcdef"}]}',
  );
  expect(JSON.stringify(answerWithoutCredentials(answer, ['sk-0123456789abcdef', 'ollama']))).toBe(
    '{"text":"key [已隐藏], cut [已隐藏]","__proto__":[1,null,{"a":"[已隐藏]"}]}',
  );
});
