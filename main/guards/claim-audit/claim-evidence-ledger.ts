// An attempt's memory of what its tools really returned. The audits of the final answer read it.

import { classifyBuiltInTool, resultArtifacts, resultChanges, type ToolResult } from '../../../contracts/tools.ts';
import {
  asList,
  asRecord,
  asText,
  isFiniteNumber,
  isRecord,
  type JsonObject,
  oneOf,
  parseJson,
} from '../../../contracts/values.ts';
import { researchRecordAddresses, webRecordAddresses } from '../record-addresses.ts';
import { finishInSlices, type SlicedWork } from '../sliced-work.ts';
import { type CallRequest, parsedArguments } from '../tool-records.ts';
import {
  type AuthoredText,
  createAuthoredText,
  isAuthoredDocument,
  recordAuthoredDocument,
  recordAuthoredText,
  withoutAuthoredText,
} from './authored-text.ts';
import {
  documentAnchors,
  type EvidenceAnchors,
  evidenceAnchors,
  mergeTopic,
  type StatedFigures,
} from './evidence-anchors.ts';
import { outputText, textsIn } from './output-text.ts';
import { withTablePValues } from './printed-tables.ts';
import { type ReadPages, recordAbstract, recordPageText } from './read-pages.ts';
import { identifierTokens, numericTokens } from './text-figures.ts';

/** What a document, file, command, GIS or agronomy tool returned. */
export interface ToolEvidence extends EvidenceAnchors {
  kind: 'file' | 'command' | 'calculation';
  /** The end of a very long text. It is only searched for figures. */
  unanalysedTail: string;
}

export interface ScientificClaimEvidenceLedger {
  evidenceToolCalls: number;
  /** Statistical runs. */
  deterministicVerificationCalls: number;
  publisherVerified: number;
  databaseCrossChecked: number;
  /** One entry for each search for literature. */
  completeness: ('complete' | 'partial' | 'unknown')[];
  identifiers: Set<string>;
  readPageAnchorsByUrl: ReadPages;
  /** The task's earlier answers, until they are read. */
  earlierAnswers: string[];
  /** What they say of the pages that they link. */
  earlierPages: ReadPages;
  /** The figures that they give without a link. */
  earlierFigures?: StatedFigures;
  statisticalAnchors: EvidenceAnchors[];
  /** The numbers that these runs were given, in their scripts and declared assumptions. They found none of them. */
  givenNumbers: Set<string>;
  /** By all searches together. */
  returnedRecords: number;
  /** Those of the `evidenceToolCalls` that read a project file or a document. */
  projectReadCalls: number;
  toolEvidence: ToolEvidence[];
  /** The title of every record that a search returned, with its first address. */
  recordTitles: Map<string, string>;
  authored: AuthoredText;
}

type Ledger = ScientificClaimEvidenceLedger;
type Execution = Pick<ToolResult, 'output' | 'failed' | 'change' | 'changes' | 'artifact' | 'artifacts'>;

interface Observation {
  args: JsonObject;
  /** The parsed output, or its text when it is no JSON. */
  output: unknown;
  execution: Execution;
}

/** Those that analyse a text return that work, to be done in slices. */
type Recorder = (ledger: Ledger, observation: Observation) => SlicedWork<void> | void;

/** What can be analysed without holding the event loop. */
const MAX_ANALYSED_LENGTH = 125_000;

const fromOutside = (...recorders: Recorder[]) => [countEvidenceCall, collectEvidence, ...recorders];
const BROWSER_RECORDERS = fromOutside(recordSnapshot);
const PROJECT_READ_RECORDERS = [countEvidenceCall, countProjectRead, recordFile];

const RECORDERS = new Map<string, Recorder[]>(
  Object.entries({
    research_search: fromOutside(recordSearch),
    research_search_batch: fromOutside(recordSearch),
    investigate_academic_person: fromOutside(recordSearch, recordWebRecords),
    web_search: fromOutside(recordWebRecords),
    read_web_page: fromOutside(recordPage),
    browser_open_page: BROWSER_RECORDERS,
    browser_inspect_page: BROWSER_RECORDERS,
    browser_click: BROWSER_RECORDERS,
    browser_type: BROWSER_RECORDERS,
    run_statistical_analysis: [collectEvidence, recordStatisticalRun],
    read_workspace_file: PROJECT_READ_RECORDERS,
    read_professional_document: PROJECT_READ_RECORDERS,
    read_workspace_file_chunk: [recordFile],
    search_workspace: [recordFile],
    ocr_document: [recordFile],
    run_workspace_command: [recordCommand],
    read_terminal_session: [recordCommand],
    terminology_search: [recordOutsideResult],
    read_git_diff: [recordOutsideResult],
    agent_reach_query: [recordOutsideResult],
    write_workspace_file: [],
    apply_workspace_patch: [],
  }),
);

/** The argument in which a tool carries the model's own words into a file or a process. */
const AUTHORED_ARGUMENTS = new Map([
  ['write_workspace_file', 'content'],
  ['apply_workspace_patch', 'operations'],
  ['run_workspace_command', 'command'],
  ['run_statistical_analysis', 'script'],
]);

export function createScientificClaimEvidenceLedger(earlierAnswers: readonly string[] = []): Ledger {
  return {
    evidenceToolCalls: 0,
    deterministicVerificationCalls: 0,
    publisherVerified: 0,
    databaseCrossChecked: 0,
    completeness: [],
    identifiers: new Set(),
    readPageAnchorsByUrl: new Map(),
    earlierAnswers: [...earlierAnswers],
    earlierPages: new Map(),
    statisticalAnchors: [],
    givenNumbers: new Set(),
    returnedRecords: 0,
    projectReadCalls: 0,
    toolEvidence: [],
    recordTitles: new Map(),
    authored: createAuthoredText(),
  };
}

/** For every executed call, with the tool's own output: before the content boundary fences it. */
export function recordScientificClaimEvidence(
  ledger: Ledger,
  call: CallRequest,
  execution: Execution,
  isBuiltIn = true,
): Promise<void> {
  return finishInSlices(recordCall(ledger, call, execution, isBuiltIn));
}

function* recordCall(ledger: Ledger, call: CallRequest, execution: Execution, isBuiltIn: boolean): SlicedWork<void> {
  const args = parsedArguments(call);
  // A command that failed may still have written its file.
  const authoredArgument = AUTHORED_ARGUMENTS.get(call.name);
  if (authoredArgument) recordAuthoredText(ledger.authored, textsIn(args[authoredArgument]).join('\n'));

  const recorders = isBuiltIn ? recordersOf(call.name) : [recordOutsideResult];
  if (execution.failed || recorders.length === 0) return;
  const observation = { args, output: parseJson(execution.output) ?? execution.output, execution };
  for (const record of recorders) {
    const work = record(ledger, observation);
    if (work) yield* work;
    yield;
  }
}

/** The writing tools that the table leaves are the deliverables, and those of GIS and agronomy. */
function recordersOf(toolName: string): Recorder[] {
  const listed = RECORDERS.get(toolName);
  if (listed || classifyBuiltInTool(toolName) !== 'workspace-write') return listed ?? [];
  return toolName.startsWith('create_') ? [recordDeliverable] : [recordCalculation];
}

function countEvidenceCall(ledger: Ledger): void {
  ledger.evidenceToolCalls++;
}

function countProjectRead(ledger: Ledger): void {
  ledger.projectReadCalls++;
}

function collectEvidence(ledger: Ledger, { output }: Pick<Observation, 'output'>): void {
  for (const doi of identifierTokens(textsIn(output).join('\n'))) ledger.identifiers.add(doi);
}

function recordSearch(ledger: Ledger, { output }: Observation): void {
  if (!isRecord(output)) return;
  const formal = asList(Array.isArray(output.formalRecords) ? output.formalRecords : output.records).map(asRecord);
  const verification = asRecord(output.verification);
  const countOf = (value: unknown) => (isFiniteNumber(value) ? Math.max(0, value) : 0);
  ledger.completeness.push(oneOf(['complete', 'partial'], asRecord(output.completeness).status, 'unknown'));
  ledger.publisherVerified += countOf(verification.publisherVerified);
  ledger.databaseCrossChecked += countOf(verification.databaseCrossChecked);

  for (const record of formal)
    recordAbstract(ledger.readPageAnchorsByUrl, researchRecordAddresses(record), linesOf(record, 'title', 'abstract'));
  const others = [...asList(output.candidateRecordsNotForCitation), ...asList(output.thesisRecords)];
  ledger.returnedRecords += formal.length + others.length;
  for (const record of [...others, ...formal]) recordTitle(ledger, record, researchRecordAddresses(record));
}

function* recordWebRecords(ledger: Ledger, { output }: Observation): SlicedWork<void> {
  const { webRecords, records } = asRecord(output);
  const found = asList(webRecords ?? records);
  ledger.returnedRecords += found.length;
  for (const record of found) {
    const addresses = webRecordAddresses(record);
    const page = asRecord(asRecord(record).page);
    recordTitle(ledger, record, addresses);
    if (page.ok === true) yield* recordPageText(ledger.readPageAnchorsByUrl, addresses, pageEvidenceText(page));
  }
}

function recordTitle(ledger: Ledger, record: unknown, [address = '']: string[]): void {
  const title = asText(asRecord(record).title).trim();
  if (title) ledger.recordTitles.set(title, address);
}

function* recordPage(ledger: Ledger, { args, output }: Observation): SlicedWork<void> {
  yield* recordPageText(
    ledger.readPageAnchorsByUrl,
    [asText(args.url), ...directPageUrls(output)],
    pageEvidenceText(output),
  );
}

/** A security check is not the page. */
function* recordSnapshot(ledger: Ledger, observation: Observation): SlicedWork<void> {
  const { snapshot } = asRecord(observation.output);
  if (isRecord(snapshot) && !snapshot.challenge) yield* recordPage(ledger, { ...observation, output: snapshot });
}

function* recordStatisticalRun(ledger: Ledger, { args, output }: Observation): SlicedWork<void> {
  const anchors = yield* evidenceAnchors(withTablePValues(outputText(output)));
  const scope = textsIn([args.analysisName, args.purpose, args.assumptions]).join('\n');
  mergeTopic(anchors, yield* evidenceAnchors(scope, 'scope'));
  for (const number of numericTokens(`${scope}\n${asText(args.script)}`)) ledger.givenNumbers.add(number);
  ledger.deterministicVerificationCalls++;
  ledger.statisticalAnchors.push(anchors);
}

function* recordFile(ledger: Ledger, { args, output }: Observation): SlicedWork<void> {
  const isOwnWork = isAuthoredDocument(ledger.authored, asText(args.path ?? args.inputPath));
  yield* recordToolText(ledger, 'file', isOwnWork ? '' : outputText(output));
}

function* recordCommand(ledger: Ledger, { output }: Observation): SlicedWork<void> {
  const printed = isRecord(output) ? linesOf(output, 'stdout', 'stderr', 'output') : asText(output);
  yield* recordToolText(ledger, 'command', printed);
}

/** What an outside tool measured or looked up counts like what a command printed. */
function* recordOutsideResult(ledger: Ledger, { output }: Observation): SlicedWork<void> {
  yield* recordToolText(ledger, 'command', outputText(output));
}

function* recordCalculation(ledger: Ledger, { output }: Observation): SlicedWork<void> {
  yield* recordToolText(ledger, 'calculation', outputText(output));
}

function recordDeliverable(ledger: Ledger, { execution }: Observation): void {
  for (const { path } of [...resultChanges(execution), ...resultArtifacts(execution)])
    recordAuthoredDocument(ledger.authored, path);
}

function* recordToolText(ledger: Ledger, kind: ToolEvidence['kind'], returned: string): SlicedWork<void> {
  const text = kind === 'calculation' ? returned : yield* withoutAuthoredText(ledger.authored, returned);
  // The cut falls after a number, never inside one.
  const head = text.slice(0, MAX_ANALYSED_LENGTH) + (/^[\d.]{0,32}/.exec(text.slice(MAX_ANALYSED_LENGTH))?.[0] ?? '');
  collectEvidence(ledger, { output: text });
  const anchors = yield* documentAnchors(withTablePValues(head));
  ledger.toolEvidence.push({ ...anchors, kind, unanalysedTail: text.slice(head.length) });
}

function pageEvidenceText(page: unknown): string {
  if (!isRecord(page)) return asText(page);
  const text = linesOf(page, 'title', 'description', 'publishedAt', 'text', 'content', 'excerpt');
  return isRecord(page.citation) ? `${text}\n${JSON.stringify(page.citation)}` : text;
}

function directPageUrls(page: unknown): string[] {
  return [asText(asRecord(page).url), asText(asRecord(page).finalUrl)];
}

function linesOf(record: JsonObject, ...members: string[]): string {
  return members
    .map((member) => asText(record[member]))
    .filter((text) => text.trim())
    .join('\n');
}
