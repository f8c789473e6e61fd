import { fileExtension, knownFileExtensions } from '../../../contracts/file-types.ts';

export const WEB_ADDRESS = /^https?:\/\//i;
const DOI = /^10\.\d{4,9}\/\S+$/;
const BARE_DOMAIN = /^(?:[a-z0-9-]+\.)+[a-z]{2,}(?:\/\S*)?$/i;

/** The address that a piece of inline code names. A file name such as report.docx only looks like a domain. */
export function inlineCodeLink(code: string): string | undefined {
  const text = code.trim().replace(/^</, '').replace(/>$/, '');
  if (/^https?:\/\/\S+$/i.test(text)) return text;
  if (DOI.test(text)) return `https://doi.org/${text}`;
  if (!BARE_DOMAIN.test(text)) return undefined;
  const ending = fileExtension(text);
  const isFileName = !text.includes('/') && (ending === '.zip' || knownFileExtensions.has(ending));
  return isFileName ? undefined : `https://${text}`;
}
