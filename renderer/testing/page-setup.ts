// The window of the page's tests lays nothing out, so no element in it ever changes its size.

globalThis.ResizeObserver = class {
  observe() {}
  unobserve() {}
  disconnect() {}
};
