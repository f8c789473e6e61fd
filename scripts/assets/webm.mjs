// The smallest WebM file that a browser plays and loops: one VP9 track in one cluster, which holds up to 32 seconds.

function element(id, ...parts) {
  const body = Buffer.concat(parts);
  const size = Buffer.alloc(4);
  // The leading bit marks a size of four bytes and leaves 28 bits for the length: 5 becomes 10 00
  // 00 05. A body must therefore stay below 256 MiB.
  size.writeUInt32BE(0x10000000 | body.length);
  return Buffer.concat([Buffer.from(id, 'hex'), size, body]);
}

function whole(id, value) {
  const bytes = Buffer.alloc(4);
  bytes.writeUInt32BE(value);
  return element(id, bytes);
}

function decimal(id, value) {
  const bytes = Buffer.alloc(8);
  bytes.writeDoubleBE(value);
  return element(id, bytes);
}

const text = (id, value) => element(id, Buffer.from(value));

/**
 * The ids already include their own length marks, so they are written as they stand.
 */
const ID = {
  header: '1a45dfa3',
  docType: '4282',
  segment: '18538067',
  info: '1549a966',
  timestampScale: '2ad7b1',
  duration: '4489',
  tracks: '1654ae6b',
  track: 'ae',
  trackNumber: 'd7',
  trackUid: '73c5',
  trackType: '83',
  codec: '86',
  video: 'e0',
  width: 'b0',
  height: 'ba',
  cluster: '1f43b675',
  timestamp: 'e7',
  simpleBlock: 'a3',
};

function block({ timeMs, isKey, bytes }) {
  // 0x81 is track number 1, and the time is a signed 16-bit offset from the cluster's start: 9950
  // becomes 26 de. Beyond 32767 ms it would turn negative.
  const head = Buffer.from([0x81, timeMs >> 8, timeMs & 0xff, isKey ? 0x80 : 0]);
  return element(ID.simpleBlock, head, bytes);
}

export function webmFile({ width, height, durationMs, frames }) {
  // The track number must match the one that each block carries.
  const track = element(
    ID.track,
    whole(ID.trackNumber, 1),
    whole(ID.trackUid, 1),
    whole(ID.trackType, 1),
    text(ID.codec, 'V_VP9'),
    element(ID.video, whole(ID.width, width), whole(ID.height, height)),
  );
  // A timestamp scale of 1,000,000 nanoseconds makes the duration and all block times count in
  // milliseconds.
  return Buffer.concat([
    element(ID.header, text(ID.docType, 'webm')),
    element(
      ID.segment,
      element(ID.info, whole(ID.timestampScale, 1_000_000), decimal(ID.duration, durationMs)),
      element(ID.tracks, track),
      element(ID.cluster, whole(ID.timestamp, 0), ...frames.map(block)),
    ),
  ]);
}
