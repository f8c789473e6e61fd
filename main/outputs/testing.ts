// For tests: what a small field trial hands in, and the outside programs that open it.

import { execFile, spawnSync } from 'node:child_process';
import { join, parse } from 'node:path';
import { pathToFileURL } from 'node:url';
import { promisify } from 'node:util';
import { temporaryFolder } from '../testing/temporary-folder.ts';

/**
 * Runs without a shell, so arguments need no quoting. The promise rejects when the program exits
 * with an error.
 */
export const runProgram = promisify(execFile);

/** Says so when it is missing, since the tests that need it are then skipped. */
export function hasProgram(command: string, ...args: string[]): boolean {
  // `spawnSync` doesn't throw for a missing command but leaves the status null. A program that
  // exits with another code than 0 counts as missing too.
  const isThere = spawnSync(command, args).status === 0;
  if (!isThere) console.warn(`"${[command, ...args].join(' ')}" doesn't run here: the tests that need it are skipped.`);
  return isThere;
}

/** Has LibreOffice convert a file, with a profile of its own, and answers the folder that holds the result. */
export async function convertWithOffice(file: string, format: string): Promise<string> {
  const folder = temporaryFolder();
  // LibreOffice locks its profile while it runs, so conversions that shared one could get in each
  // other's way. The option takes a file URL, not a plain path.
  const profile = `-env:UserInstallation=${pathToFileURL(join(folder, '.profile')).href}`;
  await runProgram('soffice', [profile, '--headless', '--convert-to', format, '--outdir', folder, file]);
  return folder;
}

/** The text of an office file as LibreOffice prints it. */
export async function printedText(file: string): Promise<string> {
  // LibreOffice keeps the base name and changes the extension: 报告.docx becomes 报告.pdf in the
  // result folder.
  const pdf = join(await convertWithOffice(file, 'pdf'), `${parse(file).name}.pdf`);
  // The "-" sends the text to standard output instead of a file.
  return (await runProgram('pdftotext', ['-layout', pdf, '-'])).stdout;
}

const RATES = [0, 90, 180, 270];
/**
 * Paired with `RATES` by index. The peak of 7.95 belongs to 180, which is what `FINDING` says, so
 * a change here must keep the two in agreement.
 */
const YIELDS = [5.12, 6.84, 7.95, 7.71];
const TITLE = '秸秆还田条件下施氮量对冬小麦产量与氮肥利用率的影响';
const FINDING = '施氮 180 kg/ha 时产量最高，继续增施氮肥不再增产';
const BACKGROUND =
  '华北平原冬小麦—夏玉米轮作区长期过量施氮，土壤硝态氮累积明显。本研究于 2022、2023 两年在河北曲周开展田间试验（randomized complete block design），设置 4 个施氮水平、3 次重复，测定籽粒产量、氮素吸收量与 0–100 cm 土层硝态氮残留，为区域氮肥减量提供依据。';
const REFERENCE = '张三, 李四. 华北平原冬小麦氮肥优化管理的田间试验研究[J]. 示例农业学报, 2023, 29(4): 612–624.';

/**
 * Three blocks by four rates give twelve rows under the header. A block's effect grows with the
 * rate: block 1 at 90 has 6.84 − 0.14 × 1.5 = 6.63. The three effects add up to zero, so each
 * rate's mean stays at its value in `YIELDS`, apart from rounding.
 */
export const TRIAL_CSV = `区组,施氮量,产量\n${[-0.14, 0.03, 0.11]
  .flatMap((effect, block) =>
    RATES.map(
      (rate, index) => `${block + 1},${rate},${((YIELDS[index] ?? 0) + effect * (1 + index / 2)).toFixed(2)}\n`,
    ),
  )
  .join('')}`;

/**
 * The second series lies 0.45 below the first at each rate, for example 7.50 against 7.95 at 180.
 */
export const trialFigure = {
  path: '图/产量.svg',
  title: TITLE,
  conclusion: FINDING,
  chartType: 'bar',
  xLabel: '施氮量（kg/ha）',
  yLabel: '籽粒产量（t/ha）',
  series: ['秸秆还田', '秸秆移除'].map((name, series) => ({
    name,
    points: RATES.map((x, index) => ({ x, y: (YIELDS[index] ?? 0) - series * 0.45, error: 0.2 })),
  })),
  caption: BACKGROUND,
  errorBarDefinition: 'mean ± SE',
  sampleSizeNote: 'n = 3',
  sourceDataNote: '试验.csv',
};

/**
 * The results section shows the file of `trialFigure`, so that figure must be in the workspace
 * before this poster is drawn. The headings reach several defaults of `readSection`: 摘要 spans all
 * columns, 主要结果 becomes 'result' and 结论 becomes 'conclusion'.
 */
export const trialPoster = {
  path: '海报.svg',
  title: TITLE,
  authors: '张三，李四，王五',
  affiliation: '某农业大学资源与环境学院 植物营养系',
  keyMessage: FINDING,
  sections: [
    { heading: '摘要', body: BACKGROUND },
    { heading: '材料与方法', body: `${BACKGROUND}\n\n小区面积 30 m²。`, bullets: ['随机区组设计', BACKGROUND] },
    { heading: '主要结果', figures: [{ path: trialFigure.path, caption: `图 1 ${FINDING}` }] },
    { heading: '结论', bullets: [FINDING] },
  ],
  references: [REFERENCE, REFERENCE, REFERENCE],
  contact: 'zhangsan@example.edu.cn',
  footer: '示例基金资助',
};

/**
 * Holds awkward input on purpose: an author padded with blanks, three styles of numbering, a
 * bullet without a blank after its hyphen, a control character, and lines that start with a number
 * but are plain text.
 */
export const trialReport = {
  path: '报告.docx',
  title: TITLE,
  subtitle: '两年田间试验总结',
  author: ' 张三 ',
  sections: [
    { heading: '研究背景', content: `${BACKGROUND}\n2022、2023 两年降水偏少。\n2.5 t/ha 的秸秆全量还田。` },
    { heading: '田间操作', level: 2, content: '1. 整地\r\n2)播种\n3、施肥\n\n- 基肥\n-追肥' },
    { heading: '取样步骤', level: 3, content: '1. 取土\n期间避免雨淋。\n2. 风干\u0001过筛' },
  ],
  references: [REFERENCE],
};

/**
 * The rows mix numbers, booleans and text. The last column holds a null, a control character, a
 * long text and a line break, one per row, and the sheet's name carries apostrophes.
 */
export const trialWorkbook = {
  path: '数据.xlsx',
  sheets: [
    {
      name: "'产量'",
      columns: ['施氮量（kg/ha）', '产量', '倒伏', '备注'],
      rows: RATES.map((rate, index) => [
        rate,
        YIELDS[index],
        index === 3,
        [null, 'p < 0.05\u0001', BACKGROUND, '甲\n乙'][index],
      ]),
      freezeHeader: true,
    },
  ],
};

/**
 * One slide with only a title, one with bullets and a source, and one with two columns of unequal
 * length.
 */
export const trialSlides = {
  path: '汇报.pptx',
  title: TITLE,
  author: '张三',
  affiliation: '某农业大学',
  slides: [
    { title: TITLE },
    { title: FINDING, bullets: [BACKGROUND, 'N180 & N270 差异不显著'], sourceNote: '试验.csv' },
    {
      title: '两种秸秆管理方式',
      leftTitle: '秸秆还田',
      leftBullets: [BACKGROUND],
      rightTitle: '秸秆移除',
      rightBullets: ['产量较低'],
    },
  ],
};
