// Draws the application's icon, the scene pictures and the scene videos into assets/. The results are committed; run
// this only after changing a drawing: node scripts/draw-assets.mjs <path of a Chromium, Chrome or Edge>

import { mkdir, writeFile } from 'node:fs/promises';
import { chromium } from 'playwright-core';
import { pictures, videos } from './assets/scenes.mjs';
import { webmFile } from './assets/webm.mjs';

const ASSETS = new URL('../assets/', import.meta.url);
/**
 * The shape is 16:9 like the scenes' 1600 by 900, so that drawing them at this size distorts
 * nothing.
 */
const VIDEO = { width: 960, height: 540, framerate: 20, bitrate: 240_000 };
/**
 * All frames go into one cluster, whose block times end at 32767 ms; the last frame here is at
 * 9950 ms.
 */
const LOOP_SECONDS = 10;
const ICON_SIZE = 256;

/** A quill over the lines of a field. */
const ICON = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 256 256" width="${ICON_SIZE}" height="${ICON_SIZE}" style="display:block">
  <rect x="8" y="8" width="240" height="240" rx="54" fill="#44576b"/>
  <path d="M206 44C140 46 84 88 78 168c44 2 74-12 94-38l-24-4 36-14c12-20 19-42 22-68z" fill="#fdfcf8"/>
  <g fill="none" stroke-linecap="round">
    <path d="M166 78c-36 24-64 54-86 88" stroke="#44576b" stroke-width="6"/>
    <path d="M80 166c-8 12-15 24-21 38" stroke="#fdfcf8" stroke-width="9"/>
    <path d="M88 204c20-10 38-10 56 0s36 10 56 0" stroke="#b9d3b0" stroke-width="9"/>
  </g>
</svg>`;

/** Runs in the browser, which draws each picture and encodes it. */
async function encodeFrames({ drawings, video }) {
  // The function is sent to the page as source text, so it can't use this module's constants or
  // imports; what it needs comes in as arguments.
  const frames = [];
  const encoder = new VideoEncoder({
    output(chunk) {
      const bytes = new Uint8Array(chunk.byteLength);
      chunk.copyTo(bytes);
      // The encoder counts in microseconds, the file in milliseconds. The bytes travel back as a
      // plain array, which recordVideo turns into a buffer again.
      frames.push({ timeMs: Math.round(chunk.timestamp / 1000), isKey: chunk.type === 'key', bytes: [...bytes] });
    },
    error: console.error,
  });
  encoder.configure({ codec: 'vp09.00.31.08', ...video });
  const canvas = new OffscreenCanvas(video.width, video.height);
  for (const [index, drawing] of drawings.entries()) {
    const image = new Image();
    image.src = `data:image/svg+xml,${encodeURIComponent(drawing)}`;
    // Without this wait the canvas could be painted before the picture is ready.
    await image.decode();
    canvas.getContext('2d').drawImage(image, 0, 0, video.width, video.height);
    const frame = new VideoFrame(canvas, { timestamp: (index * 1e6) / video.framerate });
    // Playback can only start at a key frame, so the first one is forced.
    encoder.encode(frame, { keyFrame: index === 0 });
    // A frame holds its memory until it is closed.
    frame.close();
  }
  // Chunks arrive through the callback later than the calls to encode; returning before the flush
  // would lose the last ones.
  await encoder.flush();
  return frames;
}

async function recordVideo(page, draw) {
  const count = LOOP_SECONDS * VIDEO.framerate;
  // The phase runs from 0 to 0.995 over 200 drawings. Phase 1 is left out, as it equals the first
  // frame and would make the loop pause.
  const drawings = Array.from({ length: count }, (_, index) => draw(index / count));
  const encoded = await page.evaluate(encodeFrames, { drawings, video: VIDEO });
  const frames = encoded.map((frame) => ({ ...frame, bytes: Buffer.from(frame.bytes) }));
  return webmFile({ ...VIDEO, durationMs: LOOP_SECONDS * 1000, frames });
}

const [executablePath] = process.argv.slice(2);
if (!executablePath) throw new Error('Name the browser that encodes the videos: node scripts/draw-assets.mjs <path>');

await mkdir(new URL('scenes/', ASSETS), { recursive: true });
// Called without a phase, a scene that can move is drawn at phase 0.
for (const [name, draw] of Object.entries(pictures)) await writeFile(new URL(`scenes/${name}.svg`, ASSETS), draw());

const browser = await chromium.launch({ executablePath });
try {
  const page = await browser.newPage();
  // The encoder exists only in a secure context.
  await page.route('**', (route) => route.fulfill({ contentType: 'text/html', body: ICON }));
  // The route above answers this request with the icon's markup, so the address need not exist.
  // The same page then serves for the screenshot and the videos.
  await page.goto('https://assets.invalid/');
  // The corners outside the rounded square stay transparent.
  await writeFile(new URL('quillfen-icon.png', ASSETS), await page.locator('svg').screenshot({ omitBackground: true }));
  for (const [name, draw] of Object.entries(videos)) {
    await writeFile(new URL(`scenes/${name}.webm`, ASSETS), await recordVideo(page, draw));
  }
} finally {
  // Also runs when a drawing fails, so that no browser process is left behind.
  await browser.close();
}
