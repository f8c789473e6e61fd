// Office and PDF files as bounded text or as pictures. The work is done in worker threads.

export { abortIfNeeded, isProfessionalDocumentExtension, readProfessionalDocument } from './documents/read-document.ts';
export { renderPdfPages } from './pdf/raster-calls.ts';
export type { PdfRenderLimits, RenderedPdf } from './pdf/raster-calls.ts';
