/*
 * Checks how approval arguments are split into readable texts and a remaining object, comparing
 * both halves for each case. The cases cover normalised line breaks, nested paths, edits that stay
 * together and values without line breaks.
 */
import { expect, test } from 'vitest';
import { splitApprovalArguments } from './approval-texts.ts';

// Each row holds the arguments, the expected name and text pairs in order, and the rest. A list
// item with a line break takes its whole list along, so even the number 2 comes out as text.
test.each([
  [{ path: 'a.py', script: 'x = "1"\r\nprint(x)\n' }, [['script', 'x = "1"\nprint(x)\n']], { path: 'a.py' }],
  [
    { edits: [{ path: 'a', content: '1\n2' }, { path: 'b' }] },
    [['edits[0].content', '1\n2']],
    { edits: [{ path: 'a' }, { path: 'b' }] },
  ],
  [
    {
      edits: [
        { oldText: '2026-06-15,西洼,10,20.3\n', newText: '' },
        { oldText: 'a', newText: 'b', occurrence: 2 },
      ],
    },
    [
      ['edits[0].oldText', '2026-06-15,西洼,10,20.3\n'],
      ['edits[0].newText', ''],
      ['edits[1].oldText', 'a'],
      ['edits[1].newText', 'b'],
      ['edits[1].occurrence', '2'],
    ],
    {},
  ],
  [{ edits: [{ oldText: 'a', newText: '' }] }, [], { edits: [{ oldText: 'a', newText: '' }] }],
  [
    { lines: ['一\n二', { n: 3 }], n: 1 },
    [
      ['lines[0]', '一\n二'],
      ['lines[1]', '{\n  "n": 3\n}'],
    ],
    { n: 1 },
  ],
  [{ command: 'ls -l', deep: [[{ text: 'a' }]] }, [], { command: 'ls -l', deep: [[{ text: 'a' }]] }],
])('%j', (args, texts, rest) => {
  const split = splitApprovalArguments(args);
  expect(split.texts.map(({ name, text }) => [name, text])).toEqual(texts);
  expect(split.rest).toEqual(rest);
});
