// PDF rendering, the canvas and OCR work together in this worker.

import { serveWorker } from '../../base/worker-call.ts';
import { recognizePages } from '../ocr/page-recognition.ts';
import { drawFirstPages } from './page-painter.ts';

const functions = { drawFirstPages, recognizePages };
export type RasterFunctions = typeof functions;

await serveWorker(functions);
