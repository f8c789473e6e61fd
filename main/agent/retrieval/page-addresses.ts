import { addressesInText } from '../../../contracts/addresses.ts';
import { normalizeAuthorizedWebUrl } from '../../guards/authorized-web-lineage.ts';

const MAX_DEPTH = 20;
const MAX_NODES = 10_000;

/** Adds every web address in the texts of a JSON value to `output`, in the form in which the page gate compares it. */
export function collectWebUrls(value: unknown, output: Set<string>): void {
  let visited = 0;
  const visit = (node: unknown, depth: number): void => {
    if (++visited > MAX_NODES || depth > MAX_DEPTH) return;
    if (typeof node === 'string') {
      for (const url of addressesInText(node).map(normalizeAuthorizedWebUrl)) if (url) output.add(url);
    } else if (typeof node === 'object' && node !== null) {
      for (const child of Object.values(node)) visit(child, depth + 1);
    }
  };
  visit(value, 0);
}

export function isOnDomain(host: string, domain: string): boolean {
  return `.${host.toLowerCase()}`.endsWith(`.${domain}`);
}
