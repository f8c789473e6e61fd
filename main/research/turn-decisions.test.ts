/*
 * Pins down, mostly by example prompts, when a turn needs literature or the web, and how a prompt
 * becomes a search. Further cases check how an answer's claims are held to what was verified, and
 * what text the retrieved records become. The functions are called directly with fixed input, so
 * no search runs. Many prompts come in near pairs that share a keyword but differ in what is
 * asked; a change to a pattern should be checked against both lists.
 */
import { describe, expect, test } from 'vitest';
import type { ResearchRecord, ResearchSearchResponse } from '../../contracts/research.ts';
import { hasResearchSearchSubject } from './search-subject.ts';
import {
  buildResearchSearchInput,
  enforceResearchAnswerBoundaries,
  researchContext,
  shouldRetrieveResearch,
  shouldRetrieveWeb,
} from './turn-decisions.ts';

describe('shouldRetrieveResearch', () => {
  // Mentioning a file or an editing task doesn't rule literature out: polishing an introduction
  // counts once three more references are wanted, and an analysis of variance once it is to be
  // compared with earlier studies.
  test.each([
    '秸秆还田对土壤有机碳有什么影响？请检索文献',
    '土壤有机碳的稳定机制',
    '帮我写一篇生物炭的文献综述',
    '写一篇生物炭的文献综述，保存为 review.docx',
    '润色这段引言，并补充 3 篇参考文献',
    '读取 yield.csv，再查找相关文献解释结果',
    '对产量做方差分析，并与已有研究对比',
    '这篇论文 https://example.org/a.pdf 的结论可靠吗',
    'Polish my abstract and add recent references',
    '有没有研究说免耕会减产？',
    '找十来篇讲地膜的',
    '帮我查几篇玉米大豆间作的论文',
    '帮我写综述，讲黑土保护',
    '排水对根系的影响，找点靠谱的文章看看',
    'refs.bib 里这些文章是不是真有啊',
    '写引言要用，查几篇关于土壤呼吸的文章',
  ])('%s needs literature', (prompt) => {
    expect(shouldRetrieveResearch(prompt)).toBe(true);
  });

  // Words such as 论文 or 文献 aren't enough by themselves. They may name the user's own text, a
  // layout task or something refused. The repeated sentence makes a long pasted passage, whose
  // mention of earlier research is material to polish and no request.
  test.each([
    '你能帮我写文献综述吗',
    '今年种什么作物',
    '检查项目里的土壤文件，不要编造文献或数据',
    '核对土壤图层\n执行约束：明确文献标识',
    '整理 {"doi": 1} 这段内容',
    '请润色这篇论文的摘要：施肥对土壤有机碳的影响显著（p < 0.05）',
    '把全文翻译成英文，不需要检索文献',
    `润色：${'本试验设三个处理，'.repeat(8)}结合前人研究分析了施肥的影响。`,
    '校对并查找这篇论文的错别字',
    '按期刊格式排版参考文献',
    '总结附件中论文的结论',
    'yield.xlsx 里施肥对产量有什么影响',
    '对三个施肥处理做方差分析，给出结论',
    '把试验结果画成图，要能放进论文',
    '论文提交前要注意什么',
    '方差分析在田间试验中的适用标准有哪些',
    '农业农村部最新的化肥减量政策是什么',
    '土壤容重用英文怎么说，规范术语',
    '什么是土壤质量标准？',
    '写一份施肥试验总结，我要交给领导',
    '译成英文：本文综述了秸秆还田的研究进展',
    '审稿人让我补充文献综述，咋回复',
    '结合wheat那篇文献和氮肥试验的数据，写个讨论，放word里',
    '文献综述一般写多少字',
    '帮学生李明写封推荐信，他的硕士论文做的是土壤碳',
    '最近研究生压力好大',
    '下霜对作物有影响吗',
  ])('%s needs none', (prompt) => {
    expect(shouldRetrieveResearch(prompt)).toBe(false);
  });

  // The second argument tells that a paper is attached.
  test('an attached paper is the material, unless the prompt asks for more', () => {
    expect(shouldRetrieveResearch('总结这篇论文', true)).toBe(false);
    expect(shouldRetrieveResearch('总结这篇论文并检索相关文献', true)).toBe(true);
  });
});

describe('shouldRetrieveWeb', () => {
  // An explicit wish for the web is tested before the user's own things, so "上网看看 说明.docx" gives
  // true although it names a file.
  test.each([
    '查一下最新的施肥标准',
    '今年地力补贴一亩多少钱',
    '有机肥那个标准 NY/T 525 现在执行的是哪一版',
    '武汉明天天气怎么样，适合打药吗',
    '上网看看 说明.docx 里的农药还让不让用',
    '农药残留限量标准出新版了没',
    '买一台植保无人机要花多少钱',
    '百草枯现在还让不让用',
    'Who is the prime minister',
    '今年化肥什么价',
    '写个通知，顺便查一下今年的补贴政策',
    '查一下怎么防治玉米螟',
  ])('%s needs the web', (prompt) => {
    expect(shouldRetrieveWeb(prompt)).toBe(true);
  });

  // A lookup word loses to the user's own things: "查一下 价格表.xlsx" names a file. A price stated
  // along with the question, as in "一吨2300", makes it a sum to work out. In "让大家查一下" others are to
  // look, so that phrase is cut out before the patterns run.
  test.each([
    '请问今天几号',
    '看看项目里现在都有些啥',
    '检查一下',
    '写成正式的报告吧，局长要看',
    '更新一下 clean.py，用最新的接口',
    '每天早上七点跟我说一声当天天气',
    '查一下 价格表.xlsx 里的单价',
    '尿素一吨2300，我要买3.5吨，多少钱',
    '春季一共进了多少肥？花了多少钱？做张表存成 Excel',
    '在那个页面上选好县，再点查询',
    '把采样规程改成新版格式',
    '把采购单里价格最高的三样标红',
    '昨天采的样查下有没有漏录的',
    '不联网能不能认扫描件',
    '不要联网搜索，直接回答',
    '{"news": 1}',
    'I know it, do not search the web',
    '李强是谁',
    'word里怎么查找空格',
    '尿素130一袋，买8袋多少钱',
    '化肥厂报价每吨$320到$350，美元兑人民币按7.1算，一吨多少钱？',
    '一吨化肥350美金，买20吨多少钱？',
    '机票1200，高铁553，差多少钱',
    '化验一个样80，60个样要多少钱',
    '预算3万，买传感器花了1万2，剩多少钱',
    '写个通知，补贴款已经打到卡上了，让大家查一下',
    '翻成英文：国家出台了耕地保护政策，农民积极性提高了。',
    '超市价格牌英文怎么写',
    '天气冷大棚咋保温',
    '给村里老人解释一下医保政策，简单点',
  ])('%s needs none', (prompt) => {
    expect(shouldRetrieveWeb(prompt)).toBe(false);
  });
});

// The earlier request names a file, so a follow-up needs both a lookup word and a question about
// the world. "查查哪几户没交样" has only the first, "顺便查一下今年的补贴政策" has both. "上网看看" passes on its own, as
// it asks for the web outright.
test.each([
  ['加一列总共要花多少钱，尿素 2.4 一公斤', false],
  ['查查哪几户没交样', false],
  ['顺便查一下今年的补贴政策', true],
  ['上网看看', true],
])('after a request about a file, %s needs the web: %s', (prompt, expected) => {
  expect(shouldRetrieveWeb(prompt, ['按 土壤化验.xlsx 给每户算出施肥量'])).toBe(expected);
});

// What is left after the filler words go must have two characters: "碳的文献" leaves one, "土壤的文献" two.
// A year with 年 isn't filler and stays, while "你能" at the start is refused as a question about
// ability.
test.each([
  ['请检索最新10篇论文', false],
  ['Find 20 papers', false],
  ['你能查土壤吗', false],
  ['碳的文献', false],
  ['土壤的文献', true],
  ['2024年', true],
])('%s has a subject: %s', (query, expected) => {
  expect(hasResearchSearchSubject(query)).toBe(expected);
});

describe('buildResearchSearchInput', () => {
  // Months count from 0, so this is 1 June 2026. A fixed date keeps the expected years from moving
  // with the clock.
  const now = new Date(2026, 5, 1);

  test('reads the order and the years from the prompt', () => {
    // The requested 50 comes back as 20, and "最新" sets both the order and a range of years that
    // ends with the current one.
    expect(buildResearchSearchInput('请检索生物炭最新进展', now, 50)).toMatchObject({
      query: '生物炭最新进展',
      sort: 'recent',
      yearFrom: 2021,
      yearTo: 2026,
      limit: 20,
      deepInstitutional: false,
    });
    expect(buildResearchSearchInput('生物炭高被引论文', now)).not.toHaveProperty('yearFrom');
  });

  test('seeks a person under romanised names too', () => {
    const { query, queryVariants, deepInstitutional } = buildResearchSearchInput('曾小明是谁？他在南京农业大学', now);
    expect([query, deepInstitutional]).toEqual(['曾小明', true]);
    // Both name orders are expected, because databases differ in which part they put first. As a
    // surname 曾 is read Zeng, though it is céng elsewhere.
    expect(queryVariants?.slice(0, 3)).toEqual(['曾小明 南京农业大学', 'Zeng Xiaoming', 'Xiaoming Zeng']);
  });
});

describe('enforceResearchAnswerBoundaries', () => {
  // `complete` doesn't exempt every claim: the zero count and the missing home page are reworded
  // even when it is true.
  test.each([
    ['共 12 篇论文，完整清单如下', false, '本轮已核验 12 篇，本轮已核验清单如下'],
    ['他发表了12篇', false, '他本轮已核验 12 篇'],
    ['检索到 0 条文献', true, '未取得可用记录'],
    ['没有 个人主页/ORCID', true, '本轮尚未定位到可核验的个人主页/ORCID'],
  ])('bounds %s and says so once', (text, complete, expected) => {
    const bounded = enforceResearchAnswerBoundaries(text, { verifiedCount: 12, complete });
    expect(bounded.split('\n\n')).toEqual([expected, expect.stringContaining('检索边界')]);
    // The text fed in here already ends with the note from the first pass, so a second pass must
    // not add another.
    expect(enforceResearchAnswerBoundaries(`${text}${bounded}`, { verifiedCount: 12 }).match(/检索边界/g)).toHaveLength(
      1,
    );
  });

  // The first number belongs to a meta-analysis and not to this search; the second claim is borne
  // out by a complete search with 12 verified.
  test.each([
    ['该荟萃分析共 126 篇', false],
    ['共 12 篇', true],
  ])('leaves %s alone', (text, complete) => {
    expect(enforceResearchAnswerBoundaries(text, { verifiedCount: 12, complete })).toBe(text);
  });
});

describe('researchContext', () => {
  // Seven authors are one more than the citation prints, so the last gives way to "et al.". Year
  // and journal are left out to bring up the placeholders for missing data.
  const record: ResearchRecord = {
    id: '1',
    title: 'Straw',
    authors: 'ABCDEFG'.split(''),
    doi: '10.1/x',
    sources: ['crossref', 'wanfang'],
    sourceIds: {},
    evidenceGrade: 'authoritative-database-verified',
    affiliations: [{ id: 'a', label: '1', name: 'NAU' }],
  };
  const status = { count: 0, durationMs: 1, configured: true, exhausted: false, resultLimit: 1, attemptedQueries: [] };
  const response: ResearchSearchResponse = {
    query: 'straw',
    sort: 'relevance',
    queriedAt: 'T',
    records: [record],
    sources: [
      { ...status, source: 'doaj', ok: false, access: 'open-official-api', error: 'DOAJ：超时', queryUrl: 'https://d' },
    ],
    durationMs: 1,
    cached: false,
    completeness: {
      status: 'partial',
      returned: 1,
      discovered: 1,
      sourcesAttempted: 1,
      sourcesSucceeded: 0,
      reasons: [],
    },
    verification: {
      attempted: 0,
      publisherVerified: 0,
      databaseCrossChecked: 0,
      databaseVerified: 1,
      candidates: 0,
      conflicts: 0,
    },
    strategy: { profile: '', coverage: 'focused', scope: 'global', selected: [], deferred: [] },
  };

  test("one database's record is citable, except as the latest work", () => {
    const block = researchContext(response);
    expect(block).toContain('1. A, B, C, D, E, F et al. (年份缺失). Straw. 来源期刊缺失. DOI 10.1/x. ');
    expect(block).toContain('[来源: Crossref+万方; ');
    expect(block).toContain('\n   官网仅返回论文层面的机构总表：1.NAU。');
    expect(block).toContain('未成功来源（不可静默忽略）：DOAJ：超时\n');
    // The same record moves to the block that is not for citation merely because the order is
    // "recent".
    expect(researchContext({ ...response, sort: 'recent' })).toContain(
      '<candidate-records-not-for-citation>\n1. Straw；DOI 10.1/x；状态 authoritative-database-verified\n',
    );
  });

  test('without records only the portals are left', () => {
    // The dot doesn't match a line break, so only one line may stand between the opening tag and
    // the portals; a block of records there would fail the match.
    expect(researchContext({ ...response, records: [] })).toMatch(
      /^\n\n<verified-research-metadata queried-at="T" query="straw">\n.+partial。\n<retrieval-portals>\nDOAJ: https:\/\/d\n/,
    );
  });
});
