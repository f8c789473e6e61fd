/**
 * Turns the text of a `*.page.js` file into a writer of scripts: each calls one of the file's functions. The arguments
 * cross as JSON, never as code.
 */
export function pageScripts(source: string): (name: string, ...args: unknown[]) => string {
  const declarations = source.replace(/^export /gm, '');
  return (name, ...args) => `(() => { ${declarations}\nreturn ${name}(...${JSON.stringify(args)}); })()`;
}
