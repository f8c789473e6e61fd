import { type RefObject, useEffect, useState } from 'react';
import type { DesktopBridge } from '../../../contracts/bridge.ts';
import type { PageFrame, PageSize } from '../../../contracts/browser.ts';
import { onWindowResize } from '../../kit/kit.ts';

/** While a pane is dragged, the page is laid out anew at most this often. */
const RESIZE_PAUSE_MS = 80;

function decode({ jpegBase64 }: PageFrame): Promise<ImageBitmap> {
  const binary = atob(jpegBase64);
  const bytes = new Uint8Array(binary.length);
  for (let index = 0; index < binary.length; index++) bytes[index] = binary.charCodeAt(index);
  return createImageBitmap(new Blob([bytes], { type: 'image/jpeg' }));
}

/** Draws frames in order. Of those that arrive during one drawing, only the newest is drawn. */
function framePainter(canvas: HTMLCanvasElement, onPainted: (frame: PageFrame) => void): (frame: PageFrame) => void {
  let waiting: PageFrame | undefined;
  let isPainting = false;
  async function paintWaiting(): Promise<void> {
    isPainting = true;
    for (let frame = waiting; frame; frame = waiting) {
      waiting = undefined;
      const bitmap = await decode(frame);
      if (canvas.width !== bitmap.width || canvas.height !== bitmap.height)
        Object.assign(canvas, { width: bitmap.width, height: bitmap.height });
      canvas.getContext('2d')?.drawImage(bitmap, 0, 0);
      bitmap.close();
      onPainted(frame);
    }
  }
  return (frame) => {
    waiting = frame;
    if (isPainting) return;
    paintWaiting()
      .catch((error: unknown) => console.error('Failed to draw a web page', error))
      .finally(() => (isPainting = false));
  };
}

/** Shows a view in a canvas at the size of `area`, and gives the size of the viewport that the canvas shows. */
export function useScreencast(
  bridge: DesktopBridge,
  viewId: number,
  isShown: boolean,
  area: RefObject<HTMLElement | null>,
  canvas: RefObject<HTMLCanvasElement | null>,
): PageSize | undefined {
  const [viewport, setViewport] = useState<PageSize>();

  useEffect(() => {
    const [areaElement, canvasElement] = [area.current, canvas.current];
    if (!isShown || !areaElement || !canvasElement) return undefined;
    const paint = framePainter(canvasElement, ({ width, height }) =>
      setViewport((last) => (last?.width === width && last.height === height ? last : { width, height })),
    );
    const unsubscribe = bridge.onBrowserView((event) => {
      if (event.viewId === viewId && event.kind === 'frame') paint(event.frame);
    });

    let timer: ReturnType<typeof setTimeout> | undefined;
    // In screen pixels: the web page is not zoomed with the window, and stays sharp.
    const show = () => {
      timer = undefined;
      const { width, height } = areaElement.getBoundingClientRect();
      if (width > 0 && height > 0) void bridge.showBrowserView(viewId, { width, height });
    };
    const showSoon = () => (timer ??= setTimeout(show, RESIZE_PAUSE_MS));
    const observer = new ResizeObserver(showSoon);
    observer.observe(areaElement);
    const stopWatchingZoom = onWindowResize(showSoon);
    show();
    return () => {
      unsubscribe();
      observer.disconnect();
      stopWatchingZoom();
      clearTimeout(timer);
      void bridge.showBrowserView(viewId);
    };
  }, [bridge, viewId, isShown, area, canvas]);

  return viewport;
}
