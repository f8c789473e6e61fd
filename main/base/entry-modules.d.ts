/** The path of a module built as a program of its own; see `scripts/build/entry-modules.ts`. */
declare module '*?entry' {
  const file: string;
  export default file;
}

declare module '*?raw' {
  const text: string;
  export default text;
}
