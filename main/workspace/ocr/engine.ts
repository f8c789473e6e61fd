import type { Page, Worker } from 'tesseract.js';
import { hasLanguageFiles, INCOMPLETE_DATA_MESSAGE } from './language-data.ts';
import type { OcrSettings } from './records.ts';

/** English goes first: behind Chinese the engine silently loses it. */
const LANGUAGE_CODES = { zh: ['chi_sim'], en: ['eng'], 'zh-en': ['eng', 'chi_sim'] };
const SEGMENTATION_MODES = { auto: 'AUTO', 'single-column': 'SINGLE_COLUMN', sparse: 'SPARSE_TEXT' } as const;

/** The engine of one call. It starts with the first image, so a PDF with text of its own never pays for it. */
export class OcrEngine {
  #worker?: Worker;
  #fail: (error: Error) => void = () => undefined;
  /** The library reports some failures only to its error handler and leaves the request pending for ever. */
  readonly #failed = new Promise<never>((_, reject) => {
    this.#fail = reject;
  });

  constructor(
    private readonly dataRoot: string,
    private readonly settings: OcrSettings,
  ) {}

  recognize(png: Buffer): Promise<Page> {
    return Promise.race([this.#recognize(png), this.#failed]);
  }

  async terminate(): Promise<void> {
    await this.#worker?.terminate();
  }

  async #recognize(png: Buffer): Promise<Page> {
    this.#worker ??= await this.#start();
    return (await this.#worker.recognize(png, {}, { text: true, blocks: true })).data;
  }

  async #start(): Promise<Worker> {
    if (!(await hasLanguageFiles(this.dataRoot))) throw new Error(INCOMPLETE_DATA_MESSAGE);
    const { createWorker, OEM, PSM } = (await import('tesseract.js')).default;
    const worker = await createWorker(LANGUAGE_CODES[this.settings.language], OEM.LSTM_ONLY, {
      langPath: this.dataRoot,
      gzip: true,
      cacheMethod: 'none',
      errorHandler: (error) => this.#fail(new Error(String(error))),
    });
    await worker.setParameters({
      tessedit_pageseg_mode: PSM[SEGMENTATION_MODES[this.settings.pageSegmentation]],
      preserve_interword_spaces: '1',
      user_defined_dpi: String(this.settings.dpi),
    });
    return worker;
  }
}
