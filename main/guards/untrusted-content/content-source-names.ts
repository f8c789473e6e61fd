// What the user calls the sources whose labels the content boundary keeps.

import { distinct } from '../../../contracts/values.ts';

const OTHER_SOURCE = '外部内容';
/** The last ones that were read. */
const MAX_NAMED_SOURCES = 4;

const namesBySource = new Map(
  Object.entries({
    网页: ['web-search', 'web-page', 'browser-page'],
    文献: ['academic-search', 'academic-batch-search', 'academic-person-search'],
    平台内容: ['agent-reach-content', 'agent-reach-diagnostic'],
    术语库: ['terminology-source'],
    你的项目文件: ['workspace-file', 'workspace-filenames', 'workspace-search', 'document-content', 'ocr-content'],
    你的附件: ['attachment-metadata'],
    技能资料: ['skill-reference'],
    'Git 更改': ['git-content', 'git-diff'],
    终端输出: ['terminal-output', 'command-output'],
    分析结果: ['analysis-output'],
    自动化记录: ['automation-content'],
    协作子任务的结果: ['collaboration-result'],
    外部工具的结果: ['external-mcp'],
  }).flatMap(([name, sources]) => sources.map((source) => [source, name] as const)),
);

/** Tells the user after what an action was proposed that waits for approval. */
export function explainContentApproval(sources: readonly string[]): string {
  const names = distinct(sources.slice(-MAX_NAMED_SOURCES).map((source) => namesBySource.get(source) ?? OTHER_SOURCE));
  return `这一步是在读取${names.join('、') || OTHER_SOURCE}之后提出的。请核对它是否仍是你想要的。`;
}
