// The window is zoomed by CSS `zoom` on the root element. Rectangles, pointer positions and the window's size are
// reported in screen pixels, but styles are written in page pixels: everything measured passes through here.

export interface Point {
  left: number;
  top: number;
}

export interface Size {
  width: number;
  height: number;
}

export interface Box extends Point, Size {
  right: number;
  bottom: number;
}

export function zoomFactor(): number {
  return document.documentElement.currentCSSZoom || 1;
}

export function windowSize(): Size {
  const factor = zoomFactor();
  return { width: window.innerWidth / factor, height: window.innerHeight / factor };
}

export function boxAt({ left, top }: Point, { width, height }: Size = { width: 0, height: 0 }): Box {
  return { left, top, width, height, right: left + width, bottom: top + height };
}

export function measureBox(target: Element | Range): Box {
  const factor = zoomFactor();
  const { left, top, width, height } = target.getBoundingClientRect();
  return boxAt({ left: left / factor, top: top / factor }, { width: width / factor, height: height / factor });
}

export function pointerPosition(event: { clientX: number; clientY: number }): Point {
  const factor = zoomFactor();
  return { left: event.clientX / factor, top: event.clientY / factor };
}

/** Zooming changes the room that the page has just as resizing does, but raises no resize event. */
export function onWindowResize(listener: () => void): () => void {
  let factor = zoomFactor();
  const zoomObserver = new MutationObserver(() => {
    if (factor === zoomFactor()) return;
    factor = zoomFactor();
    listener();
  });
  zoomObserver.observe(document.documentElement, { attributeFilter: ['style'] });
  window.addEventListener('resize', listener);
  return () => {
    zoomObserver.disconnect();
    window.removeEventListener('resize', listener);
  };
}
