// The items that GDAL keeps with a raster and with each of its bands. The GeoTIFF reader can list them too, but on
// crafted text its time grows with the square of the length: 120 KB hold it for a second.

import { asText } from '../../../contracts/values.ts';
import type { Raster } from './raster.ts';

const ITEM = /<Item\b([^<>]*)>([^<]*)<\/Item>/g;
const ENTITIES: Record<string, string> = { lt: '<', gt: '>', quot: '"', amp: '&' };

/** GDAL escapes twice. */
function plainText(xml = ''): string {
  return xml.replace(/&(?:amp;)*(lt|gt|quot|amp);/g, (_, name: string) => ENTITIES[name]!);
}

/** By name. Without a band, those of the whole file. */
export function gdalItems({ directory }: Raster, band?: number): Record<string, string | undefined> {
  const sample = band === undefined ? undefined : String(band - 1);
  const items = [...asText(directory.GDAL_METADATA).matchAll(ITEM)].filter(
    ([, attributes = '']) => /\ssample="([^"]*)"/.exec(attributes)?.[1] === sample,
  );
  return Object.fromEntries(
    items.map(([, attributes = '', text]) => [plainText(/\sname="([^"]*)"/.exec(attributes)?.[1]), plainText(text)]),
  );
}
