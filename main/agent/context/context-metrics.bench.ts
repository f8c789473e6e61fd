/*
 * Times the metrics of a long conversation, with JSON.stringify of the same messages as the
 * yardstick.
 */
import { test } from 'vitest';
import type { TaskMessage } from '../../../contracts/task.ts';
import { medianMs, reportFigure } from '../../testing/bench.ts';
import { inspectContextMetrics } from './context-metrics.ts';

test('measuring a conversation of 5 MB, beside serialising it', async () => {
  // The sentence has 31 characters, 65 bytes in UTF-8. Repeated 150 times in 500 messages it comes
  // to about 4.9 MB.
  const messages = Array.from(
    { length: 500 },
    (_, index): TaskMessage => ({
      id: String(index),
      role: index % 2 ? 'assistant' : 'user',
      content: '秸秆还田使“土壤有机碳”提高 12.5%（p < 0.05）。'.repeat(150),
      createdAt: '',
    }),
  );
  reportFigure({
    name: 'context metrics of a 5 MB conversation',
    measured: await medianMs(() => inspectContextMetrics({ messages })),
    bare: await medianMs(() => JSON.stringify(messages)),
  });
});
