export const WEB_ADDRESS = /^https?:\/\//i;
const DOI = /^10\.\d{4,9}\/\S+$/;
/** Only domains that code can't be taken for: "soil.ph" and "df.head" are variables. */
const BARE_DOMAIN = /^(?:www\.\S+\.\S+|(?:[a-z0-9-]+\.)+(?:com|cn|org|net|edu|gov)(?:\/\S*)?)$/i;

/** The address that a piece of inline code names. */
export function inlineCodeLink(code: string): string | undefined {
  const text = code.trim().replace(/^</, '').replace(/>$/, '');
  if (/^https?:\/\/\S+$/i.test(text)) return text;
  if (DOI.test(text)) return `https://doi.org/${text}`;
  return BARE_DOMAIN.test(text) ? `https://${text}` : undefined;
}
