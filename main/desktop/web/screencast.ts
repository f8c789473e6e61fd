import type { PageFrame, PageSize } from '../../../contracts/browser.ts';
import type { DevToolsSession } from '../devtools.ts';

interface Viewer {
  size: PageSize;
  onFrame: (frame: PageFrame) => void;
}

const JPEG_QUALITY = 85;
/** The browser sends the next frame only when the last is acknowledged. Skipping frames would lose the final one. */
const ACKNOWLEDGE_AFTER_MS = 16;
/** A start that falls into a navigation is lost. Without a frame it is repeated, each time twice as late. */
const FIRST_RETRY_MS = 300;
const LONGEST_RETRY_MS = 4_000;

/** Pictures of a page for as long as somebody looks. The page takes the size of the viewer that came last. */
export class Screencast {
  private viewers: Viewer[] = [];
  private retry?: NodeJS.Timeout;

  constructor(private readonly page: DevToolsSession) {
    page.on('Page.screencastFrame', ({ data, metadata, sessionId }) => {
      clearTimeout(this.retry);
      setTimeout(() => page.post('Page.screencastFrameAck', { sessionId }), ACKNOWLEDGE_AFTER_MS);
      const frame = { jpegBase64: data, width: metadata.deviceWidth, height: metadata.deviceHeight };
      for (const { onFrame } of this.viewers) onFrame(frame);
    });
  }

  get isRunning(): boolean {
    return this.viewers.length > 0;
  }

  /** Returns the function that ends this viewer's look. */
  add(viewer: Viewer): () => void {
    this.viewers.push(viewer);
    this.restart();
    return () => {
      const wasLast = this.viewers.at(-1) === viewer;
      this.viewers = this.viewers.filter((other) => other !== viewer);
      if (wasLast) this.restart();
    };
  }

  /** To be called for every new document: the frames of one that arrives shortly after a start can be lost. */
  renew(): void {
    if (this.isRunning) this.restart();
  }

  /** A still page sends a frame only at a start. */
  private restart(retryMs = FIRST_RETRY_MS): void {
    clearTimeout(this.retry);
    this.page.post('Page.stopScreencast');
    const size = this.viewers.at(-1)?.size;
    if (!size) return;
    this.page.post('Emulation.setDeviceMetricsOverride', { ...size, deviceScaleFactor: 0, mobile: false });
    this.page.post('Page.startScreencast', { format: 'jpeg', quality: JPEG_QUALITY });
    this.retry = setTimeout(() => this.restart(Math.min(2 * retryMs, LONGEST_RETRY_MS)), retryMs).unref();
  }
}
