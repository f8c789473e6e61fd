/** The path of a module built as a program of its own; see `scripts/build/entry-modules.mjs`. */
declare module '*?entry' {
  const file: string;
  export default file;
}

declare module '*?raw' {
  const text: string;
  export default text;
}

/** The folder of the page, built for this test run. */
declare module 'virtual:built-page' {
  const folder: string;
  export default folder;
}
