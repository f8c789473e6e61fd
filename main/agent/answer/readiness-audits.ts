// Audits that send the model back because it answered before it searched.

import { isIdentityCovered, isPublicationCovered } from '../retrieval/retrieval-evidence.ts';
import { type Audit, lacksWebEvidence } from './audit.ts';

export const personReadiness: Audit = {
  name: 'academic-person-readiness',
  object({ intent: { academicPersonSubject: subject }, retrievalEvidence }) {
    if (!subject || retrievalEvidence.personInvestigations > 0) return undefined;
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

export const personCoverage: Audit = {
  name: 'academic-person-coverage',
  object({ intent, tools, retrievalEvidence: evidence }) {
    const hasIdentity = isIdentityCovered(evidence);
    const hasPublications = isPublicationCovered(evidence);
    if (!intent.academicPersonSubject || evidence.personInvestigations === 0) return undefined;
    if (hasIdentity && hasPublications) return undefined;
    const browserPages = evidence.browserKeys.size;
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

export const currentWebReadiness: Audit = {
  name: 'current-web-readiness',
  limit: () => 3,
  object(attempt) {
    if (!lacksWebEvidence(attempt) || attempt.retrievalEvidence.attempts > 0) return undefined;
    return {
      premature: true,
      instruction: [
        '当前问题涉及最新或现行信息，但本轮尚未成功执行网页检索。先从同一任务上文消解‘文件’指向的主题；本地项目空间为空，只能说明没有本地文件。',
        '若上文对象明确，先调用 plan_retrieval，再调用 web_search，读取官方原页并核对发布日期、发布机关和文件状态；不得要求用户重复说明已明确的主题。',
        '如果确实只有本地文件问题而无网络意图，应解释本地范围；不要把本地未找到扩展为网上没有。',
      ].join('\n'),
      label: '补齐最新信息检索',
      detail: '已核对上文主题；本地文件清单不能代替现行官方文件检索，正在继续联网核验。',
    };
  },
};

export const researchReadiness: Audit = {
  name: 'research-readiness',
  object({ intent, retrievalEvidence }) {
    if (!intent.researchRequired || retrievalEvidence.successfulSearches > 0) return undefined;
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
