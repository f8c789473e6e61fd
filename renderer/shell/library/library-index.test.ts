/*
 * Checks how buildLibraryIndex merges a task's artifacts and attachments by path and orders them
 * by time.
 */
import { expect, test } from 'vitest';
import type { Task } from '../../../contracts/task.ts';
import { createTaskRecord } from '../../kit/kit.ts';
import { buildLibraryIndex } from './library-index.ts';

test('a file stands once for each task, with its latest time', () => {
  // The name is empty, so the names expected below come from the paths.
  const file = { id: '', name: '', kind: 'other', sizeLabel: '' } as const;
  const task: Task = {
    ...createTaskRecord(),
    artifacts: ['成果/Map.svg', '成果/报告.md'].map((path) => ({
      id: '',
      name: '',
      path,
      type: 'map',
      status: 'ready',
      updatedAt: '2026-02',
    })),
    messages: [
      {
        id: '',
        role: 'user',
        content: '',
        createdAt: '2026-02',
        attachments: [
          { ...file, path: '成果/map.svg' },
          { ...file, path: '成果/报告.md', modifiedAt: '2026-03' },
          { ...file, path: 'D:\\dem.tif', kind: 'raster', modifiedAt: '2026-01' },
          { ...file, path: ' ' },
        ],
      },
    ],
  };
  // Map.svg and map.svg have equal times, so the artifact, read first, stays; 报告.md goes to the
  // attachment, as 2026-03 beats 2026-02. The blank path is dropped.
  expect(buildLibraryIndex([task]).map(({ name, source, kind }) => `${name} ${source} ${kind}`)).toEqual([
    '报告.md 附件 file',
    'Map.svg 成果 image',
    'dem.tif 附件 image',
  ]);
  // Keys start with the task's id, so the same files count again: 3 + 3.
  expect(buildLibraryIndex([task, { ...task, id: 'other' }])).toHaveLength(6);
});
