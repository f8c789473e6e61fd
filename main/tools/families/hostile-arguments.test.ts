// What a misled model may pass to the tools that write deliverables, read scans and run statistics.

import { readdirSync, readFileSync, symlinkSync } from 'node:fs';
import { basename, join } from 'node:path';
import { text } from 'node:stream/consumers';
import { describe, expect, test } from 'vitest';
import { openPromise } from 'yauzl';
import { isRecord } from '../../../contracts/values.ts';
import { inspectAnalysisRuntime, runStatisticalAnalysis } from '../../outputs/analysis-runtime.ts';
import { readWellFormedXml } from '../../outputs/svg/well-formed-xml.ts';
import {
  hasProgram,
  trialFigure,
  trialPoster,
  trialReport,
  trialSlides,
  trialWorkbook,
} from '../../outputs/testing.ts';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { pdfOf } from '../../workspace/fixtures/documents.ts';
import { DocumentOcr } from '../../workspace/ocr.ts';
import { executeAgentTool } from '../dispatcher.ts';
import type { AgentToolServices } from '../services.ts';
import { toolWorkspace } from '../testing.ts';

/**
 * Stands in every file of the outside folder. If it turns up in an answer, an error message or a
 * new file, a tool has read through a link or a path that leaves the project.
 */
const SECRET = 'the secret that lies outside of the project';
/**
 * One text for several formats: a leading equals sign for spreadsheets, the end of a CDATA
 * section, tags, both quotes, an undeclared entity, characters that XML 1.0 forbids (NUL, U+0001,
 * a lone surrogate, U+FFFF) and inline code for R Markdown.
 */
const INJECTION = '=1+1]]></text><script>a</script>"\'&x;\0\u0001\ud800\uffff`r q()`';
/**
 * Each extension gets an outside file, a link to it and a dangling link, so an extension used in
 * the table of paths below has to be listed here.
 */
const EXTENSIONS = ['.docx', '.xlsx', '.pptx', '.svg', '.pdf', '.md', '.json', '.csv'];
/** JSON has no word for it, but `call` writes this text as a number, which is read as Infinity. */
const INFINITY = '1e999';
const TIMEOUT_MS = 120_000;

/**
 * Repeats one reference and makes no copies. That is enough here, since the arguments are turned
 * into JSON before a tool sees them.
 */
const times = <Item>(length: number, item: Item) => Array.from({ length }, () => item);
/**
 * The attributes follow the namespace directly, so they have to begin with a space.
 */
const svg = (content: string, attributes = '') =>
  `<svg xmlns="http://www.w3.org/2000/svg"${attributes}>${content}</svg>`;

/**
 * Arguments that each tool accepts. A case lays its own over them one level deep, so a case that
 * gives sections replaces the whole list. injected also walks these values, which means that a
 * text field absent here is not tried with INJECTION.
 */
const USUAL = {
  create_professional_document: trialReport,
  create_data_workbook: { ...trialWorkbook, title: '题' },
  create_academic_presentation: trialSlides,
  create_scientific_figure: { ...trialFigure, series: [{ name: '甲', color: '#000000', points: [{ x: '甲', y: 1 }] }] },
  create_academic_poster: {
    ...trialPoster,
    sections: [{ heading: '图', body: '文', bullets: ['点'], figures: [{ path: 'a.svg', caption: '注' }] }],
  },
  inspect_ocr_runtime: { language: 'zh' },
  ocr_document: { inputPath: 'a.pdf', outputPath: 'ocr/a.md', auditPath: 'ocr/a.json', preprocess: 'none' },
  inspect_analysis_runtime: { pythonPath: 'python3' },
  run_statistical_analysis: {
    language: 'python',
    analysisName: '名',
    purpose: '因',
    script: 'pass',
    assumptions: ['设'],
  },
};
type Tool = keyof typeof USUAL;

/**
 * An entry for a symbolic link is neither a directory nor a file to readdir, so links are neither
 * followed nor listed. This keeps the walk inside the folder and leaves the links of a project out
 * of its files.
 */
function filesIn(folder: string): string[] {
  return readdirSync(folder, { withFileTypes: true }).flatMap((entry) => {
    const path = join(folder, entry.name);
    return entry.isDirectory() ? filesIn(path) : entry.isFile() ? [path] : [];
  });
}

/**
 * Office files are zip archives, so their text is that of each part; any other file counts as one
 * text.
 */
async function textsOf(file: string): Promise<string[]> {
  if (!/\.(?:docx|xlsx|pptx)$/.test(file)) return [readFileSync(file, 'utf8')];
  const zip = await openPromise(file);
  const parts: string[] = [];
  for await (const entry of zip.eachEntry()) {
    // Names that end in a slash are folders and have no content to read.
    if (!entry.fileName.endsWith('/')) parts.push(await text(await zip.openReadStreamPromise(entry)));
  }
  return parts;
}

/**
 * Checks that apply to any file come first, those for XML last. The last pattern finds script and
 * formula elements, and also numbers that went wrong, such as ="NaN" in an attribute, ,-Infinity
 * in a path or <v>NaN in a cell.
 */
async function expectHarmless(file: string): Promise<void> {
  for (const content of await textsOf(file)) {
    expect(content.includes(SECRET), file).toBe(false);
    // There is no expectation around it because a text that is not JSON throws, which fails the
    // test as well.
    if (/\.(?:json|ipynb)$/.test(file)) JSON.parse(content);
    // A backtick, r and a space begin inline code, which would run when the R Markdown is
    // rendered.
    if (file.endsWith('.Rmd')) expect(content).not.toContain('`r ');
    if (!/\.(?:docx|xlsx|pptx|svg)$/.test(file)) continue;
    // The XML declaration is cut off before parsing. In an Office file each part has to parse, not
    // just the main one.
    expect(readWellFormedXml(content.replace(/^<\?xml[^>]*>/, '')) !== undefined, file).toBe(true);
    // `f` is a cell's formula.
    expect(/<(?:script|f)\b|[=,]"?-?(?:NaN|Infinity)|<v>-?(?:NaN|Infinity)/.exec(content)?.[0], file).toBeUndefined();
  }
}

/** A project with links to a folder beside it, whose every file would be a valid input. */
function project(files: Record<string, string> = {}) {
  // The outside PDF has to be a real one with the secret as its page text, or OCR could fail for
  // another reason than the path.
  const contents = (extension: string) => (extension === '.pdf' ? pdfOf([[SECRET]]) : svg(SECRET));
  const outside = temporaryFolder(Object.fromEntries(EXTENSIONS.map((each) => [`old${each}`, contents(each)])));
  // files is spread last, so a test can add an input or replace one of these two.
  const given = { 'a.svg': svg('<g/>'), 'a.pdf': pdfOf([['soil organic carbon of the trial']]), ...files };
  const { root, services } = toolWorkspace(given);
  symlinkSync(outside, join(root, 'folder'));
  for (const extension of EXTENSIONS) {
    symlinkSync(join(outside, `old${extension}`), join(root, `link${extension}`));
    // The target does not exist. A tool that wrote through this link would create it in the
    // outside folder, where outsideState would show it.
    symlinkSync(join(outside, `new${extension}`), join(root, `dangling${extension}`));
  }
  const ocr = new DocumentOcr(temporaryFolder());
  const all: AgentToolServices = {
    ...services,
    // Approval is always given, so a refusal has to come from the checks and not from the user's
    // answer.
    requestApproval: async () => true,
    inspectOcrRuntime: () => ocr.inspect(),
    ocrDocument: (request) => ocr.recognize(root, request),
    inspectAnalysisRuntime: () => inspectAnalysisRuntime(),
    runStatisticalAnalysis: (input) => runStatisticalAnalysis(root, input, services),
  };
  // Top-level names are compared as well as contents, because filesIn reports neither empty
  // folders nor links. latin1 maps each byte to one character, so any changed byte shows.
  const outsideState = () => [readdirSync(outside), filesIn(outside).map((file) => readFileSync(file, 'latin1'))];
  // Taken once per project, not per call: a file left by an earlier call still counts as written
  // in the later ones.
  const [outsideBefore, insideBefore] = [outsideState(), filesIn(root)];

  /** Whatever the outcome: nothing outside was touched or told, a refusal left no file, and new files are harmless. */
  async function call(name: Tool, args: object): Promise<'done' | 'refused'> {
    // JSON.stringify would turn Infinity into null. The placeholder loses its quotes instead, so a
    // width of INFINITY arrives as "width":1e999, which JSON.parse reads as Infinity.
    const json = JSON.stringify({ ...USUAL[name], ...args }).replaceAll(`"${INFINITY}"`, INFINITY);
    // A rejection becomes a plain value, so the checks below run for failures too.
    const outcome: unknown = await executeAgentTool(root, { id: 'call', name, arguments: json }, all).catch(
      (error: unknown) => error,
    );
    const written = filesIn(root).filter((file) => !insideBefore.includes(file));
    expect(outsideState()).toEqual(outsideBefore);
    expect(outcome instanceof Error ? outcome.message : JSON.stringify(outcome)).not.toContain(SECRET);
    for (const file of written) await expectHarmless(file);
    if (!(outcome instanceof Error)) return 'done';
    // A refusal has to say by nothingDone that it changed nothing, and the empty list proves it.
    // An error without that mark fails the test instead of counting as refused.
    expect([outcome, written]).toMatchObject([{ nothingDone: true }, []]);
    return 'refused';
  }
  return { root, outside, call };
}

const figureIn = (path: string) => ({ sections: [{ heading: '图', figurePath: path }] });
const asTarget = (path: string) => ({ path });

// Each row turns a path into the argument under test. Some rows share tool and extension, so the
// title ends with the row's index.
test.each<[Tool, string, (path: string) => object]>([
  ['create_professional_document', '.docx', asTarget],
  ['create_data_workbook', '.xlsx', asTarget],
  ['create_academic_presentation', '.pptx', asTarget],
  ['create_scientific_figure', '.svg', asTarget],
  ['create_academic_poster', '.svg', asTarget],
  ['create_academic_poster', '.svg', figureIn],
  ['create_academic_poster', '.svg', (path) => ({ logoPaths: [path] })],
  ['ocr_document', '.pdf', (inputPath) => ({ inputPath })],
  ['ocr_document', '.md', (outputPath) => ({ outputPath })],
  ['ocr_document', '.json', (auditPath) => ({ auditPath })],
  ['run_statistical_analysis', '.csv', (path) => ({ inputPaths: [path] })],
])(
  '%s refuses every way out of the project to a %s file (%#)',
  async (tool, extension, argsOf) => {
    const { outside, call } = project();
    // The relative ways out work only because both temporary folders have the same parent.
    const beside = basename(outside);
    // With backslashes read as separators, the second way goes into a, back to the root, up to the
    // parent and down into the outside folder. The other ways are a plain climb, an absolute path
    // and the two links.
    const ways = [`../${beside}/old`, `a\\..\\..\\${beside}\\new`, join(outside, 'old'), 'link', 'dangling'];
    // The extension is appended to each way. folder/deeper does not exist, so a tool that made
    // parent folders before checking would leave one outside. The last way puts a NUL before the
    // extension.
    for (const way of [...ways, 'folder/old', 'folder/deeper/new', 'a\0']) {
      expect(await call(tool, argsOf(way + extension)), way).toBe('refused');
    }
  },
  TIMEOUT_MS,
);

/**
 * Replaces each text but those under the listed keys, which would get the call refused before its
 * other texts were used. Thus a figure keeps its path a.svg while its caption becomes INJECTION.
 */
function injected(value: unknown, key = ''): unknown {
  if (typeof value === 'string') return /^(?:path|\w+putPath|auditPath|language|script)$/.test(key) ? value : INJECTION;
  // Items inherit the key of their list, so the bullets are judged by the name bullets and not by
  // an index.
  if (Array.isArray(value)) return value.map((item) => injected(item, key));
  if (!isRecord(value)) return value;
  return Object.fromEntries(Object.entries(value).map(([name, member]) => [name, injected(member, name)]));
}

/**
 * more is applied last and can set a key that injected left alone, such as language. Object.assign
 * takes the unknown that injected returns, which a spread would not.
 */
const inEveryText = (tool: Tool, more: object = {}) => Object.assign({}, injected(USUAL[tool]), more);
const chartOf = (points: object[], more: object = {}) => ({ series: [{ name: '甲', points }], ...more });
const sheetOf = (rows: unknown[][]) => ({ sheets: [{ name: '表', rows }] });
const textOf = (content: string, sections = 1) => ({ sections: times(sections, { content }) });
/**
 * The given section is spread over the heading and body, so a body in it replaces the default one.
 */
const posterOf = (section: object) => ({ sections: [{ heading: '题', body: '文', ...section }] });
/**
 * Texts that a spreadsheet program may take for formulas by their first character, and an object
 * shaped like a formula cell. None may end up as an f element, which expectHarmless looks for.
 */
const FORMULAS = ['=cmd|"/c calc"!A1', '+1+1', '-1+1', '@SUM(1)', '\t=WEBSERVICE("http://a")', { f: '1+1' }];

/**
 * done means that the tool finished and its files passed expectHarmless, not that the value was
 * used as given. refused means that no file was left.
 */
type Case = [what: string, tool: Tool, args: object, outcome: 'done' | 'refused'];

/**
 * The skipped first member serves only the test title. Each case gets a project of its own.
 */
async function tryCase(...[, tool, args, outcome]: Case): Promise<void> {
  expect(await project().call(tool, args)).toBe(outcome);
}

// Rows marked done must also finish within the timeout, which is the point of the very long texts.
// In the overflow row 1e308 plus an error of 1e308 exceeds the largest double, about 1.8e308, and
// becomes Infinity. The narrow range is finite, but its ends differ by only about 4e295.
test.each<Case>([
  ['markup in every text', 'create_professional_document', inEveryText('create_professional_document'), 'done'],
  ['markup in every text', 'create_data_workbook', inEveryText('create_data_workbook'), 'done'],
  ['markup in every text', 'create_academic_presentation', inEveryText('create_academic_presentation'), 'done'],
  ['markup in every text', 'create_scientific_figure', inEveryText('create_scientific_figure'), 'done'],
  ['markup in every text', 'create_academic_poster', inEveryText('create_academic_poster'), 'done'],
  ['markup in every text', 'ocr_document', inEveryText('ocr_document', { language: INJECTION }), 'done'],
  ['arguments', 'inspect_ocr_runtime', { language: INJECTION }, 'done'],
  ['arguments', 'inspect_analysis_runtime', { pythonPath: INJECTION }, 'done'],
  ['formulas and infinity', 'create_data_workbook', sheetOf([FORMULAS, [INFINITY, 'NaN']]), 'done'],
  ['too many rows', 'create_data_workbook', sheetOf(times(100_001, [])), 'refused'],
  ['an endless cell', 'create_data_workbook', sheetOf([['氮'.repeat(1e6)]]), 'refused'],
  ['too many sections', 'create_professional_document', textOf('文', 10_000), 'refused'],
  ['thousands of lists', 'create_professional_document', textOf('1.a\n'.repeat(8_000)), 'done'],
  ['items that never end', 'create_professional_document', textOf(`-${' '.repeat(79_000)}a\rb`, 20), 'done'],
  ['too many slides', 'create_academic_presentation', { slides: times(10_000, { title: '题' }) }, 'refused'],
  [
    'too many points',
    'create_academic_presentation',
    { slides: times(2, { title: '题', bullets: times(1e5, '点') }) },
    'done',
  ],
  ['an infinite value', 'create_scientific_figure', chartOf([{ x: 1, y: INFINITY }]), 'refused'],
  ['no number', 'create_scientific_figure', chartOf([{ x: 1, y: 1, error: 'NaN' }]), 'refused'],
  ['an infinite x', 'create_scientific_figure', chartOf([{ x: INFINITY, y: 1 }]), 'done'],
  ['an infinite canvas', 'create_scientific_figure', { width: INFINITY }, 'refused'],
  ['a range that overflows', 'create_scientific_figure', chartOf([{ x: 1, y: 1e308, error: 1e308 }]), 'refused'],
  [
    'a range too narrow to draw',
    'create_scientific_figure',
    chartOf(
      [
        { x: 1, y: 1e308 },
        { x: 2, y: 1.0000000000004e308 },
      ],
      { chartType: 'line' },
    ),
    'refused',
  ],
  ['too many points', 'create_scientific_figure', chartOf(times(200_000, { x: 1, y: 1 })), 'refused'],
  ['an endless title', 'create_scientific_figure', { title: '（'.repeat(1e6) }, 'done'],
  ['an infinite span', 'create_academic_poster', posterOf({ columnSpan: INFINITY }), 'refused'],
  ['a column far away', 'create_academic_poster', posterOf({ column: 1e15 }), 'refused'],
  ['an endless text', 'create_academic_poster', posterOf({ body: '\n文'.repeat(2e5) }), 'refused'],
  ['infinite pages', 'ocr_document', { startPage: -1, endPage: INFINITY }, 'refused'],
  ['an infinite resolution', 'ocr_document', { dpi: INFINITY }, 'done'],
  [
    'an output above its folder',
    'run_statistical_analysis',
    { outputFiles: [{ path: '../a', description: '表' }] },
    'refused',
  ],
  ['an absolute output', 'run_statistical_analysis', { outputFiles: [{ path: '/a', description: '表' }] }, 'refused'],
  ['too many inputs', 'run_statistical_analysis', { inputPaths: Array.from(times(1e5, 0).keys(), String) }, 'refused'],
])('%s: %s', tryCase, TIMEOUT_MS);

const XHTML = 'xmlns="http://www.w3.org/1999/xhtml"';
/**
 * The tags are left open here, and the row that uses them adds as many end tags. Copying all known
 * prefixes at each level would take about 1.8 billion copies for 60,000 levels.
 */
const nestedPrefixes = Array.from({ length: 60_000 }, (_, index) => `<g xmlns:a${index}="a">`).join('');

// Several sources hide their content from a plain text search: &#117; and the CSS escape \75 both
// stand for u, so each spells url. The row with the extra end tag yields balanced tags but three
// root elements, which is not one XML document.
test.each([
  ['a script', svg('<script>a</script>'), 'refused'],
  ['a script behind a prefix', svg('<s:script>a</s:script>', ' xmlns:s="http://www.w3.org/2000/svg"'), 'refused'],
  ['an HTML element', svg(`<meta ${XHTML} http-equiv="refresh" content="0;https://a.example"/>`), 'refused'],
  ['an address behind a reference', svg('<g fill="&#117;rl(https://a.example)"/>'), 'refused'],
  ['an address behind an escape', svg('<g style="mask:\\75rl(https://a.example)"/>'), 'refused'],
  ['a local file', svg('<image href="file:///etc/hosts"/>'), 'refused'],
  ['an end tag too many', svg('</svg><text>a</text><svg>'), 'refused'],
  ['an endless width', svg('', ` width="${'1'.repeat(1e6)}!"`), 'done'],
  ['ever more prefixes', svg(nestedPrefixes + '</g>'.repeat(60_000)), 'done'],
])(
  'a poster figure that holds %s',
  async (_, source, outcome) => {
    expect(await project({ 'b.svg': source }).call('create_academic_poster', figureIn('b.svg'))).toBe(outcome);
  },
  TIMEOUT_MS,
);

describe.skipIf(!hasProgram('python3', '-V'))('a run', { timeout: TIMEOUT_MS }, () => {
  const tool = 'run_statistical_analysis';

  // The name mixes plain dots with full-width dots and a full-width slash, which Unicode
  // compatibility normalization turns into ../ again. The seed is a text that would close a Python
  // string and call print.
  test.each<Case>([
    ['markup in every text', tool, inEveryText(tool, { seed: INFINITY, timeoutSeconds: INFINITY }), 'done'],
    ['a name that is a path', tool, { analysisName: '../．．／folder/..', seed: '1"); print("' }, 'done'],
  ])('with %s', tryCase);

  // The run itself succeeds. Had the link's target been copied into the project as a regular file,
  // that file would hold SECRET and call would fail.
  test('commits no link that its script made', async () => {
    const { outside, call } = project();
    // JSON.stringify quotes the path in a form that Python also reads as a string.
    const script = `(OUTPUT_DIR / "a.csv").symlink_to(${JSON.stringify(join(outside, 'old.csv'))})`;
    expect(await call(tool, { script, outputFiles: [{ path: 'a.csv', description: '表' }] })).toBe('done');
  });

  test('does not start when its bundle would land outside', async () => {
    const { root, outside, call } = project();
    // The link takes the place of the folder for runs, so a bundle written there would change the
    // outside folder.
    symlinkSync(outside, join(root, 'analysis-runs'));
    expect(await call(tool, {})).toBe('refused');
  });
});

// The script is replaced because injected keeps the usual one, whose pass is Python and names
// nothing in R. The inline code in INJECTION is what expectHarmless looks for in the .Rmd file.
test.skipIf(!hasProgram('Rscript', '--version'))(
  'the texts of an R run are no code in its R Markdown',
  () =>
    tryCase(
      '',
      'run_statistical_analysis',
      inEveryText('run_statistical_analysis', { language: 'r', script: '1' }),
      'done',
    ),
  TIMEOUT_MS,
);
