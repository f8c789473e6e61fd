/*
 * Searches a workspace in two stages. A worker walks the folders and returns finished hits mixed
 * with documents still to be read; `searchWorkspace` then takes these findings in batches, and
 * `hitOf` passes hits through and searches the text of documents. That text comes from a cache
 * shared by all searches, so that a repeated query needn't read unchanged documents again.
 */
import type { WorkspaceSearchHit } from '../../../contracts/workspace.ts';
import { workerCaller } from '../../base/worker-call.ts';
import { readProfessionalDocument } from '../documents/read-document.ts';
import { pathKey, resolveExistingWithinRoot } from './containment.ts';
import { contentHit, MAX_SEARCH_RESULTS } from './search-match.ts';
import type { DocumentToSearch, Finding } from './search-walk.ts';
import type { SearchFunctions } from './search.worker.ts';
import workerFile from './search.worker.ts?entry';

const MAX_SEARCH_DOCUMENT_CHARS = 80_000;
const MAX_DOCUMENT_SEARCH_CACHE = 200;
const DOCUMENTS_READ_AT_ONCE = 3;

const callWorker = workerCaller<SearchFunctions>(workerFile);

/** Least recently used first. It holds promises, so that the searches of a typing user share one read. */
const documentSearchCache = new Map<string, { size: number; modifiedMs: number; text: Promise<string> }>();

/** Searches names and contents, without regard to case. */
export async function searchWorkspace(root: string, query: string): Promise<WorkspaceSearchHit[]> {
  // The walk and `contentHit` compare against lower-cased text, so the query must be lowered here,
  // once for both.
  const wanted = query.trim().toLowerCase();
  if (!wanted) return [];
  const findings = await callWorker('walkWorkspace', {
    realRoot: await resolveExistingWithinRoot(root),
    query: wanted,
  });
  const hits: WorkspaceSearchHit[] = [];
  for (const batch of batches(findings)) {
    // Checked between batches only, so the last one may overshoot; the final `slice` trims that.
    if (hits.length >= MAX_SEARCH_RESULTS) break;
    // `Promise.all` keeps the order of the batch, so hits stay in the order of the walk however
    // long each document takes.
    const found = await Promise.all(batch.map((finding) => hitOf(finding, wanted)));
    hits.push(...found.filter((hit) => hit !== undefined));
  }
  return hits.slice(0, MAX_SEARCH_RESULTS);
}

/**
 * Only documents carry `absolute`; a finished hit has no such field.
 */
const isDocument = (finding: Finding) => 'absolute' in finding;

/** Successive findings, with only a few documents in each batch: every read takes a thread. */
function* batches(findings: Finding[]): Generator<Finding[]> {
  let batch: Finding[] = [];
  for (const finding of findings) {
    batch.push(finding);
    // Finished hits cost nothing and don't count. Hit, document, hit, document, document make one
    // batch of five, closed by the third document.
    if (batch.filter(isDocument).length < DOCUMENTS_READ_AT_ONCE) continue;
    yield batch;
    batch = [];
  }
  // The remainder, which may be an empty array; the caller gets no hits from it.
  yield batch;
}

async function hitOf(finding: Finding, query: string): Promise<WorkspaceSearchHit | undefined> {
  if (!isDocument(finding)) return finding;
  try {
    return contentHit(finding, await documentText(finding), query);
  } catch {
    // A document that the reader refuses is skipped, and tried again by the next search.
    documentSearchCache.delete(pathKey(finding.absolute));
    return undefined;
  }
}

function documentText({ absolute, size, modifiedMs }: DocumentToSearch): Promise<string> {
  const key = pathKey(absolute);
  const cached = documentSearchCache.get(key);
  // A changed size or modification time means that the document was edited, and its text is read
  // anew.
  const text = cached?.size === size && cached.modifiedMs === modifiedMs ? cached.text : readDocumentText(absolute);
  // A `Map` keeps a key's first position when it is set again, so the entry is deleted first to
  // move it to the recent end.
  documentSearchCache.delete(key);
  documentSearchCache.set(key, { size, modifiedMs, text });
  // Keys come in insertion order, the least recently used first. With 201 entries one is dropped,
  // then the loop stops.
  for (const oldest of documentSearchCache.keys()) {
    if (documentSearchCache.size <= MAX_DOCUMENT_SEARCH_CACHE) break;
    documentSearchCache.delete(oldest);
  }
  return text;
}

async function readDocumentText(path: string): Promise<string> {
  const options = { maxChars: MAX_SEARCH_DOCUMENT_CHARS, includeNotes: true };
  const { title = '', text } = await readProfessionalDocument(path, options);
  return `${title}\n${text}`;
}
