// Audits that send the model back because it answered before it searched.

import { isIdentityCovered, isPublicationCovered } from '../retrieval/retrieval-evidence.ts';
import { type Audit, lacksWebEvidence } from './audit.ts';

/**
 * Like the other audits in this group, it looks at what the run has done and not at the draft's
 * wording. It has no limit of its own, so the model is sent back for this once in an attempt and
 * may then answer regardless.
 */
export const personReadiness: Audit = {
  name: 'academic-person-readiness',
  object({ intent: { academicPersonSubject: subject, personRequired }, retrievalEvidence }) {
    if (!personRequired || retrievalEvidence.personInvestigations > 0) return undefined;
    return {
      premature: true,
      instruction: [
        `人物调查就绪审计未通过：已从用户问题中解析出人物“${subject}”，但你尚未执行学术人物多通道调查。`,
        '先调用 plan_retrieval，至少规划官方身份/动态的 web 查询与学术题录查询；然后调用 investigate_academic_person，name 只传完整姓名。',
        '不得以某一个文献库或前两条论文命中作为停止条件。',
      ].join('\n'),
      label: '补齐学术人物调查',
      detail: `正在为“${subject}”同时建立官方身份、官方动态和学术成果证据。`,
    };
  },
};

/**
 * Takes over where personReadiness ends: that one needs zero investigations, this one at least
 * one, so the two can't object to the same state. Both the identity and the publications must be
 * covered for it to stay silent.
 */
export const personCoverage: Audit = {
  name: 'academic-person-coverage',
  object({ intent, tools, retrievalEvidence: evidence }) {
    const hasIdentity = isIdentityCovered(evidence);
    const hasPublications = isPublicationCovered(evidence);
    if (!intent.academicPersonSubject || evidence.personInvestigations === 0) return undefined;
    if (hasIdentity && hasPublications) return undefined;
    const browserPages = evidence.browserKeys.size;
    // Browser work is suggested only if the tools are there, the investigation has left something
    // to follow up, and no page has been opened yet. Otherwise the advice is to widen the queries
    // around the same name.
    const needsBrowser = tools.browserResearchAvailable && evidence.personNeedsBrowserFollowUp && browserPages === 0;
    const lens = (covered: boolean) => (covered ? '已覆盖' : '缺失');
    const state = (covered: boolean) => (covered ? '已取得' : '待补');
    return {
      premature: true,
      instruction: [
        `人物证据覆盖审计未通过：官方身份镜头=${lens(hasIdentity)}，学术成果镜头=${lens(hasPublications)}。`,
        needsBrowser
          ? '存在动态、分页或会话页缺口：从已授权结果中选最有价值的官方/学术 URL，用 browser_open_page 打开，browser_inspect_page 读取，需要时再执行安全的检索、筛选或分页动作。'
          : '用保留同一姓名锚点的机构、合作者或精确题名扩展查询补足缺失镜头。',
        '只能把机构、合作者或研究方向匹配的同名记录归入；如仍不足，按字段降级表述而不是猜测。',
      ].join('\n'),
      label: '检查人物证据完整性',
      detail: `身份证据：${state(hasIdentity)}；学术成果：${state(hasPublications)}；已操作浏览器 ${browserPages} 个页面。`,
    };
  },
};

/** Asks, and doesn't reproach: the words of a prompt can't tell for sure whether it needs current facts. */
export const currentWebReadiness: Audit = {
  name: 'current-web-readiness',
  object(attempt) {
    const { intent, retrievalEvidence } = attempt;
    // One attempted search is enough to silence this, even if it found nothing; the answer then
    // gets its closing note in boundAnswer. Turns that need a person investigated are left to
    // personReadiness. The objection isn't marked premature, so it doesn't count against the
    // model.
    if (!lacksWebEvidence(attempt) || retrievalEvidence.attempts > 0 || intent.personRequired) return undefined;
    return {
      instruction: [
        '这个问题可能要用到会变化的现实信息，例如价格、天气、政策、标准或任职，而本轮还没有联网检索。',
        '需要这类信息时：先调用 plan_retrieval，再调用 web_search，读取来源原页后作答。所问的对象以对话上文为准，不要让用户重复已经说清的内容；本地没有找到，不等于网上没有。',
        '不需要时，例如写作、翻译、计算，或者靠已有知识、对话和项目文件就能答准：把刚才的答复原样再写一遍即可，不必解释。',
      ].join('\n'),
      label: '补齐最新信息检索',
      detail: '问题可能涉及会变化的信息，正在确认是否需要联网核实。',
    };
  },
};

/**
 * Counts attempts and not results: after a single failed search it stays silent, and
 * enforceRetrievalCompletion then has to state that nothing was found. Unlike the question about
 * current facts, this objection is marked premature and sends a behaviour signal.
 */
export const researchReadiness: Audit = {
  name: 'research-readiness',
  object({ intent, retrievalEvidence }) {
    // Where the searches have failed, nobody is served by being told to search.
    if (!intent.researchRequired || retrievalEvidence.attempts > 0) return undefined;
    return {
      premature: true,
      instruction: [
        '这是一次执行前就绪审计。重新读取完整对话和你的草稿。',
        '如果研究对象可以从上下文唯一恢复：先调用 plan_retrieval，再严格按计划调用 research_search/web_search；不要直接提交草稿。',
        '如果完整上下文仍存在多个实质不同对象：只提出一个最小澄清问题，不得声称已经检索。',
        '不得把目标数量、‘今年’或‘文献/论文’本身当作查询。',
      ].join('\n'),
      label: '执行检索就绪审计',
      detail: '正在核对研究对象、上下文指代和计划是否足以安全启动检索。',
    };
  },
};
