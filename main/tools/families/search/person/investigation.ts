/*
 * Offers the investigation of an academic person as a tool of the agent. A call first makes sure
 * that both search services exist, then reads the person from the arguments, lets investigate
 * gather the findings, and derives coverage, answer and evidence from that one result. Coverage
 * tells the model which lenses are still open, and the notice how far the counts may be trusted as
 * the person's own. If every channel failed, the result is marked as failed and carries no
 * evidence for the run, though its output is still returned.
 */
import { shownText } from '../../../activity-card.ts';
import { defineTool, requireService } from '../../../define-tool.ts';
import { integer, list, objectSchema, text } from '../../../schema.ts';
import { toolResult } from '../search-result.ts';
import { answerMarkdown } from './answer.ts';
import { type Findings, investigate } from './findings.ts';
import { MAX_COLLABORATOR_HINTS, MAX_INSTITUTION_HINTS, PUBLICATION_BOUNDS, readPerson } from './person.ts';
import { compactWebRecord, readPages } from './web-records.ts';

const COMPLETENESS = 'bounded-multi-channel';
const NOTICE =
  '这是经由官方身份、官方动态、学术题录和万方动态结果页四个证据镜头的有界调查。万方的总命中数包含同名者、专利和其他成果，绝不是此人的论文数。formalRecords 只保留与机构、合作者或研究方向匹配的期刊题录，学位论文另列于 thesisRecords。不得声称绝对穷尽。';

/**
 * Judges the findings by two lenses, identity and publications, and by the state of the database.
 * Search hits that were not opened count as discovered pages but cover nothing.
 */
function coverageOf(findings: Findings) {
  const { person, channels, database, webRecords, articles } = findings;
  const officialOriginalPageCount = readPages(webRecords, 'official').length;
  const academicOriginalPageCount = readPages(webRecords, 'academic').length;
  // An official page from the browser counts as well, since investigate adds it to webRecords as a
  // page that was read.
  const identityLensCovered = officialOriginalPageCount > 0;
  // An academic page that was read is enough even when no article could be attributed: with 0
  // articles and 1 such page the lens is covered.
  const publicationLensCovered = articles.length > 0 || academicOriginalPageCount > 0;
  // Missing evidence does not count as unread here; there must be evidence that says the page was
  // not read.
  const isDatabaseUnread = database.evidence !== undefined && !database.evidence.dynamicPageRead;
  // One gap is enough for a follow-up. An official page and three articles still leave
  // needsBrowserFollowUp true if the database met a security check.
  return {
    identityAnchor: person.name,
    plannedWebQueries: channels.webQueries,
    formalPublicationCount: articles.length,
    candidatePublicationCount: findings.candidates.length,
    discoveredWebPageCount: webRecords.length,
    originalPageCount: readPages(webRecords).length,
    officialOriginalPageCount,
    academicOriginalPageCount,
    browserEvidence: database.evidence,
    browserIdentityEvidence: findings.identity.evidence,
    browserMatchedJournalCount: database.articles.length,
    browserMatchedThesisCount: database.theses.length,
    inferredCollaboratorCount: findings.inferredCollaborators.length,
    failedChannels: channels.failedChannels,
    needsBrowserFollowUp: isDatabaseUnread || !identityLensCovered || !publicationLensCovered,
    identityLensCovered,
    publicationLensCovered,
    completeness: COMPLETENESS,
  };
}

function databaseOutcome({ database: { evidence } }: Findings): string {
  // Comes first because a page behind a security check is also unread, and the user needs to hear
  // what they can do about it. Missing evidence falls through to the last text.
  if (evidence?.requiresUserAction) return '动态页面需要用户在可见浏览器完成安全验证，完成后可继续。';
  return evidence?.dynamicPageRead
    ? '万方动态结果页已直接读取并完成同名消歧。'
    : '动态数据库未成功读取，不把零命中当作无文献。';
}

export const investigateAcademicPerson = defineTool({
  name: 'investigate_academic_person',
  description:
    '对一位学术人物的身份执行一次宿主级多通道调查：并行查找高校、学院和科研院所的官方身份页，官方新闻、答辩与项目页面，以及期刊和学位论文题录，再按机构、合作者和精确题名扩展检索。用于避免只找到几篇论文就停止。结果仍须与同名者消歧，且不保证穷尽。',
  parameters: objectSchema(
    {
      name: text('需要核验的完整姓名，不得包含‘是谁’等提问文字'),
      institutionHints: list(text(), '上下文已知的学校、学院、科研院或地区线索', { maxItems: MAX_INSTITUTION_HINTS }),
      collaboratorHints: list(text(), '上下文或初始证据中已知的导师、合作者或课题组线索', {
        maxItems: MAX_COLLABORATOR_HINTS,
      }),
      maxPublications: integer('本轮累积返回的正式题录上限，默认 12', PUBLICATION_BOUNDS),
    },
    ['name'],
  ),
  card: (args) => ({
    label: '并行核验人物身份与成果',
    kind: 'search',
    detail: `人物：${shownText(args.name, '姓名待核验')} · 同时检查官方身份页、机构动态、期刊题录与中文数据库。`,
  }),
  async run(args, context) {
    const { researchSearch, webSearch } = context.services;
    // Both services are required before anything starts; the browser is not, since its absence
    // only leaves gaps that the coverage shows.
    requireService(researchSearch && webSearch, '当前运行环境未同时启用专业题录与实时网页检索服务。');
    const findings = await investigate(readPerson(args), context);
    const { person, channels, articles, webRecords } = findings;
    const { theses } = findings.database;
    const coverage = coverageOf(findings);
    // The counts are taken from the same lists that the output carries as formalRecords and
    // thesisRecords, so the two must change together.
    const evidence = {
      subject: person.name,
      journalArticles: articles.length,
      theses: theses.length,
      completeness: COMPLETENESS,
    } as const;
    return toolResult({
      output: {
        name: person.name,
        queriedAt: new Date().toISOString(),
        coverage,
        formalRecords: articles,
        thesisRecords: theses,
        candidateRecordsNotForCitation: findings.candidates,
        webRecords: webRecords.map(compactWebRecord),
        researchSources: channels.researchSources,
        answerMarkdown: answerMarkdown(findings),
        notice: NOTICE,
      },
      label: '完成学术人物多通道调查',
      detail: `已完成姓名直搜、身份线索、论文题录和动态数据库核验：官方原页 ${coverage.officialOriginalPageCount} 个，学术原页 ${coverage.academicOriginalPageCount} 个，目标人物期刊题录 ${articles.length} 条，学位论文 ${theses.length} 条，网页线索 ${webRecords.length} 个；${databaseOutcome(findings)}`,
      failed: channels.hasAllFailed,
      ...(!channels.hasAllFailed && { academicPersonEvidence: evidence }),
    });
  },
});
