/*
 * Keeps copies of pictures in one folder, each named by a random id and its format. Importing
 * checks the size and the content before it writes; loading checks them again, as the file may
 * have changed since. The caller has to keep the id and the format, because both are needed to
 * find the file again.
 */
import { randomUUID } from 'node:crypto';
import { mkdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { basename, extname, join } from 'node:path';
import type { CustomThemeImage, ThemeImageFormat } from '../../contracts/window.ts';

const MAX_BYTES = 30 * 1024 * 1024;
/**
 * Fits what `randomUUID` gives and leaves no room for dots or slashes, so an id can't form a path.
 */
const THEME_ID = /^[\da-f-]{36}$/i;

/** `head` is tested against the first 16 bytes, read as Latin-1. */
const FORMATS: { format: ThemeImageFormat; extensions: string[]; head: RegExp }[] = [
  { format: 'png', extensions: ['png'], head: /^\x89PNG\r\n\x1a\n/ },
  { format: 'jpeg', extensions: ['jpg', 'jpeg'], head: /^\xff\xd8\xff/ },
  { format: 'gif', extensions: ['gif'], head: /^GIF8[79]a/ },
  { format: 'webp', extensions: ['webp'], head: /^RIFF.{4}WEBP/s },
  { format: 'bmp', extensions: ['bmp'], head: /^BM/ },
  { format: 'avif', extensions: ['avif'], head: /^.{4}ftypavi[fs].{4}/s },
];

export const THEME_EXTENSIONS = FORMATS.flatMap(({ extensions }) => extensions);

function detectFormat(bytes: Buffer) {
  // Latin-1 turns each byte into one character, so `\x89` in a pattern matches that byte. UTF-8
  // would garble it.
  return FORMATS.find(({ head }) => head.test(bytes.toString('latin1', 0, 16)));
}

function themeImage(id: string, name: string, format: ThemeImageFormat, bytes: Buffer): CustomThemeImage {
  return { id, name, format, dataUrl: `data:image/${format};base64,${bytes.toString('base64')}` };
}

/** The user's own pictures for the scene behind the window. */
export class CustomThemeStore {
  constructor(private readonly folder: string) {}

  async importFile(source: string): Promise<CustomThemeImage> {
    // Asks for the size first, so that a huge file is refused before it is read into memory.
    const status = await stat(source);
    if (!status.isFile() || status.size === 0 || status.size > MAX_BYTES)
      throw new Error('请选择小于 30 MB 的图片或动图。');
    const bytes = await readFile(source);
    const detected = detectFormat(bytes);
    // "photo.JPG" gives "jpg", which is in the list for JPEG. PNG bytes under that name are
    // refused, and so is content of no known format.
    if (!detected?.extensions.includes(extname(source).slice(1).toLowerCase())) {
      throw new Error('图片格式与文件内容不符。支持 PNG、JPG、GIF、WebP、BMP 和 AVIF。');
    }
    const id = randomUUID();
    await mkdir(this.folder, { recursive: true });
    // Named by the detected format, not the old extension: a .jpg file is kept as .jpeg, which is
    // the name `fileOf` builds. The `wx` flag refuses to overwrite a file.
    await writeFile(join(this.folder, `${id}.${detected.format}`), bytes, { flag: 'wx' });
    return themeImage(id, basename(source), detected.format, bytes);
  }

  /** A file that has gone or was altered simply shows no scene. */
  async load(id: string, format: ThemeImageFormat): Promise<CustomThemeImage | undefined> {
    const file = this.fileOf(id, format);
    const bytes = file && (await readFile(file).catch(() => undefined));
    if (!bytes || bytes.length > MAX_BYTES || detectFormat(bytes)?.format !== format) return undefined;
    return themeImage(id, '自定义画面', format, bytes);
  }

  async remove(id: string, format: ThemeImageFormat): Promise<void> {
    const file = this.fileOf(id, format);
    // With `force`, a file that is already gone is no error.
    if (file) await rm(file, { force: true });
  }

  private fileOf(id: string, format: string): string | undefined {
    // The format is checked at run time too, since it becomes part of the path.
    const isSafe = THEME_ID.test(id) && FORMATS.some((known) => known.format === format);
    return isSafe ? join(this.folder, `${id}.${format}`) : undefined;
  }
}
