// The evidence of an attempt, prepared for comparing one answer with it.

import { distinct } from '../../../contracts/values.ts';
import { finishAtOnce, type SlicedWork } from '../sliced-work.ts';
import type { ScientificClaimEvidenceLedger } from './claim-evidence-ledger.ts';
import { type PrintedSignificances, printedSignificances } from './claim-relations.ts';
import { type DataTable, dataTables } from './data-tables.ts';
import { type EvidenceAnchors, statedFigures } from './evidence-anchors.ts';
import { type HeldFigures, indexFigures, indexNumbers } from './figure-support.ts';
import { type PrintedTable, printedTables } from './printed-columns.ts';
import { analysedPage, type ReadPage } from './read-pages.ts';

export interface EvidenceSource {
  kind: 'run' | 'tool' | 'page';
  anchors: EvidenceAnchors;
  figures: HeldFigures;
  /** The end of a very long text. It is only searched for figures. */
  unanalysedTail: string;
  significances: PrintedSignificances;
  tables: PrintedTable[];
  /** Read only when a figure may sum them up. */
  data: () => DataTable[];
}

export interface AuditedEvidence {
  runs: EvidenceSource[];
  tools: EvidenceSource[];
  /** What the task's earlier answers give. They hold figures, but never speak against a new result. */
  earlierFigures?: HeldFigures;
  /** What the author of the runs chose. It holds premises only. */
  givenFigures: HeldFigures;
  /** By all searches together. */
  returnedRecords: number;
  pagesAt(urls: readonly string[]): EvidenceSource[];
  /** Looks at the figures only, since a search brings up to 500 abstracts, and prepares the pages that pass. */
  pagesWhere(holds: (figures: HeldFigures) => boolean): SlicedWork<EvidenceSource[]>;
}

export function auditedEvidence(ledger: ScientificClaimEvidenceLedger): AuditedEvidence {
  const pageSources = new Map<ReadPage, EvidenceSource>();
  const sourceOfPage = (page: ReadPage) => {
    const source = pageSources.get(page) ?? sourceOf('page', analysedPage(page));
    pageSources.set(page, source);
    return source;
  };
  const abstractFigures = new Map<ReadPage, HeldFigures>();
  const figuresOfPage = (page: ReadPage) => {
    if (page.pendingTexts.length === 0 || page.readTexts.size > 0) return sourceOfPage(page).figures;
    const figures =
      abstractFigures.get(page) ?? indexFigures(finishAtOnce(statedFigures(page.pendingTexts.join('\n'))));
    abstractFigures.set(page, figures);
    return figures;
  };
  return {
    runs: ledger.statisticalAnchors.map((anchors) => sourceOf('run', anchors)),
    tools: ledger.toolEvidence.map((evidence) => sourceOf('tool', evidence, evidence.unanalysedTail)),
    earlierFigures: ledger.earlierFigures && indexFigures(ledger.earlierFigures),
    givenFigures: indexNumbers([...ledger.givenNumbers].map(Number)),
    returnedRecords: ledger.returnedRecords,
    pagesAt: (urls) =>
      distinct(urls.flatMap((url) => pagesOf(ledger).flatMap((pages) => pages.get(url) ?? []))).map(sourceOfPage),
    *pagesWhere(holds) {
      const pages: EvidenceSource[] = [];
      for (const page of distinct(pagesOf(ledger).flatMap((pages) => [...pages.values()]))) {
        yield;
        if (holds(figuresOfPage(page))) pages.push(sourceOfPage(page));
      }
      return pages;
    },
  };
}

function pagesOf({ readPageAnchorsByUrl, earlierPages }: ScientificClaimEvidenceLedger) {
  return [readPageAnchorsByUrl, earlierPages];
}

function sourceOf(kind: EvidenceSource['kind'], anchors: EvidenceAnchors, unanalysedTail = ''): EvidenceSource {
  const isPage = kind === 'page';
  let data: DataTable[] | undefined;
  return {
    kind,
    anchors,
    figures: indexFigures(anchors),
    unanalysedTail,
    significances: isPage ? { all: [], unnamed: [] } : printedSignificances(anchors),
    tables: isPage ? [] : printedTables(anchors.segments),
    data: () => (data ??= dataTables(dataLines(anchors))),
  };
}

/** The rows of a test are no data. */
function dataLines({ segments }: EvidenceAnchors): string {
  return segments
    .filter(({ origin, pConstraints }) => origin === 'evidence' && pConstraints.length === 0)
    .map(({ text }) => text)
    .join('\n');
}
