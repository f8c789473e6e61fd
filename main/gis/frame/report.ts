import { createHash } from 'node:crypto';

export function now(): string {
  return new Date().toISOString();
}

/** The members with which every audit report begins. */
export function reportHead(kind: string) {
  return { format: `Quillfen ${kind}`, version: 1, createdAt: now() };
}

/** The sentences whose conditions hold, each given as `condition && sentence`. */
export function warningsOf(...candidates: (string | false)[]): string[] {
  return candidates.filter((candidate) => candidate !== false);
}

export function jsonText(record: object): string {
  return `${JSON.stringify(record, null, 2)}\n`;
}

export function sha256Of(content: string | Uint8Array): string {
  return createHash('sha256').update(content).digest('hex');
}
