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
  private readonly openings = new Set<Promise<void>>();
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

  /** Opens pages ahead of that many requests, as far as there is room: on a busy machine that takes seconds. */
  async fill(count = MAX_PAGES): Promise<void> {
    if (this.idle.length >= count) return;
    const missing = Math.min(count, MAX_PAGES - this.busyCount) - this.idle.length;
    for (let opened = 0; opened < missing; opened++) {
      const opening = this.addIdlePage().finally(() => this.openings.delete(opening));
      this.openings.add(opening);
    }
    await Promise.allSettled(this.openings);
  }

  /** For a page that has gone by itself. */
  forget(page: RequestPage): void {
    if (this.idle.includes(page)) this.idle.splice(this.idle.indexOf(page), 1);
  }

  private async addIdlePage(): Promise<void> {
    this.busyCount += 1;
    try {
      this.idle.push(await this.createPage());
    } finally {
      this.release();
    }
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
