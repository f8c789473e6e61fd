import { withinLimits } from '../../base/time-limit.ts';
import type { RequestPage, SingleRequest } from './request-page.ts';

const MAX_PAGES = 12;
/** Each page is a process of the browser's; after a burst of requests only these stay. */
const KEPT_PAGES = 2;
const TRIM_AFTER_MS = 30_000;

/** Hands the hidden request pages out, and lets further requests wait their turn. */
export class RequestPool {
  private readonly idle: RequestPage[] = [];
  private readonly waiting = new Set<() => void>();
  private busyCount = 0;
  private filling?: Promise<unknown>;
  private trimTimer?: NodeJS.Timeout;

  constructor(private readonly createPage: () => Promise<RequestPage>) {}

  async send(request: SingleRequest): Promise<Response> {
    while (this.busyCount >= MAX_PAGES) {
      await withinLimits({ signal: request.signal }, () => new Promise<void>((resume) => this.waiting.add(resume)));
    }
    this.busyCount += 1;
    const page =
      this.idle.pop() ??
      (await this.createPage().catch((error: unknown) => {
        this.release();
        throw error;
      }));
    return page.send(request, (isReusable) => {
      if (isReusable) this.idle.push(page);
      else page.close();
      this.release();
    });
  }

  /** Opens every page ahead of a burst of requests: on a busy machine that takes seconds. */
  async fill(): Promise<void> {
    const addPage = async () => {
      this.busyCount += 1;
      try {
        this.idle.push(await this.createPage());
      } finally {
        this.release();
      }
    };
    const missing = MAX_PAGES - this.busyCount - this.idle.length;
    this.filling ??= Promise.allSettled(Array.from({ length: missing }, addPage)).finally(
      () => (this.filling = undefined),
    );
    await this.filling;
  }

  /** For a page that has gone by itself. */
  forget(page: RequestPage): void {
    if (this.idle.includes(page)) this.idle.splice(this.idle.indexOf(page), 1);
  }

  private release(): void {
    this.busyCount -= 1;
    for (const resume of this.waiting) resume();
    this.waiting.clear();
    clearTimeout(this.trimTimer);
    this.trimTimer = setTimeout(
      () => this.idle.splice(KEPT_PAGES).forEach((page) => page.close()),
      TRIM_AFTER_MS,
    ).unref();
  }
}
