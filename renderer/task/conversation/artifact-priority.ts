import { fileExtension, shapefilePartExtensions } from '../../../contracts/file-types.ts';
import type { TaskArtifact } from '../../../contracts/task.ts';
import { clamp } from '../../../contracts/values.ts';

const deliverableExtensionOrder = [
  ['.docx'],
  ['.pdf'],
  ['.pptx'],
  ['.xlsx'],
  ['.png'],
  ['.tif'],
  ['.tiff', '.geojson', '.gpkg', '.shp', '.kml'],
  ['.svg'],
  ['.md'],
];
/** Latin words count only as a whole: "manuscript" is no script, and "temperature" nothing temporary. */
const mainDeliverablePattern =
  /报告|大纲|开题|论文|方案|海报|成果|结果|图件|地图|工作簿|汇总|(?<![a-z])(presentation|poster|report|manuscript)s?(?![a-z])/i;
const auxiliaryFilePattern =
  /运行报告|说明|清单|日志|复现|校验|脚本|源数据|中间|临时|(?<![a-z])(readme|log|manifest|metadata|reproduc(e|tion|ible|ibility)|audit|ocr|verify|sha|script|source|temp)s?(?![a-z])/i;
/** Nobody has a log or a list of checksums written in Word. */
const readersFilePattern = /\.(?:docx|pptx)$/i;

const READY_SCORE = 24;
const MAIN_DELIVERABLE_SCORE = 64;
const AUXILIARY_SCORE = -96;
const OTHER_EXTENSION_SCORE = -12;
/** Mostly a tool's record of its work, whatever it is called. One that was asked for still comes before a run's log. */
const JSON_SCORE = -24;

export function artifactPriority({ name, path, status }: Pick<TaskArtifact, 'name' | 'path' | 'status'>): number {
  const extension = fileExtension(name);
  const isAuxiliary =
    shapefilePartExtensions.has(extension) ||
    (auxiliaryFilePattern.test(`${name} ${path}`) && !readersFilePattern.test(name));
  const position = deliverableExtensionOrder.findIndex((equals) => equals.includes(extension));
  const nameScore = mainDeliverablePattern.test(name) ? MAIN_DELIVERABLE_SCORE : 0;
  return (
    (status === 'ready' ? READY_SCORE : 0) +
    (extension === '.json' ? JSON_SCORE : nameScore) +
    (isAuxiliary ? AUXILIARY_SCORE : 0) +
    (position < 0 ? OTHER_EXTENSION_SCORE : -position)
  );
}

const MAX_LEADING = 3;

/** What the user asked for, which may be a figure and a report, apart from the files that only go with it. */
export function splitArtifacts<Artifact extends TaskArtifact>(artifacts: readonly Artifact[]) {
  const ranked = rankArtifacts(artifacts);
  const mainCount = ranked.filter((artifact) => artifactPriority(artifact) > 0).length;
  const leadingCount = clamp(mainCount, 1, MAX_LEADING);
  return { leading: ranked.slice(0, leadingCount), related: ranked.slice(leadingCount) };
}

/** The primary deliverable first. */
export function rankArtifacts<Artifact extends TaskArtifact>(artifacts: readonly Artifact[]): Artifact[] {
  return artifacts.toSorted(
    (left, right) => artifactPriority(right) - artifactPriority(left) || right.updatedAt.localeCompare(left.updatedAt),
  );
}
