// The host's refusals of a tool call. Their wording is an interface: the behaviour guard, the engine's failure
// categories and the page's activity list recognise a refusal by its words.

/** The words by which other rooms recognise a refusal. */
export const REFUSAL_MARKS = {
  identicalCall: '相同参数重复调用',
  executionPlanMissing: '执行计划缺失',
  executionPlanStale: '执行计划已失效',
  executionPlanExhausted: '执行计划动作已耗尽',
  executionPlanOrder: '执行计划顺序门禁',
  plannedCallContract: '执行调用未通过计划结果契约',
  retrievalPlanMissing: '检索计划缺失',
  queryNotPlanned: '检索式未通过计划门禁',
  pageNotAuthorized: '网页原页未通过来源门禁',
  unknownTool: '未知工具',
  argumentsNotObject: '参数不是有效 JSON 对象',
  userRejected: '用户拒绝',
} as const;

/**
 * These marks are spliced into the texts below instead of being typed again, so changing a phrase
 * in REFUSAL_MARKS changes the refusal and the words to look for together.
 */
const marks = REFUSAL_MARKS;
/**
 * Takes the place of a refused value that is empty or undefined, so the text still names something
 * after its colon: an empty query gives "检索式未通过计划门禁：<空>。".
 */
const NOTHING = '<空>';
/**
 * The tail of a sentence whose subject each caller puts in front. It contains none of the marks,
 * so a search for the marks does not find these texts.
 */
const NO_CHANNEL = '形成于不受信内容之后，但当前没有可用的用户确认通道。';

/** Lists are given whole; each text shows as many of their items as it has room for. */
export const refusals = {
  toolNotAllowed: (tool: string) => `协作子任务无权调用工具：${tool}。`,
  unknownTool: (tool: string) => `${marks.unknownTool}：${tool}`,
  argumentsNotObject: (tool: string) => `工具 ${tool} 的${marks.argumentsNotObject}。`,
  argumentsCutOff: () => '输出达到上限，参数不完整，本次调用没有执行。请把内容分成几次写入。',
  // The mark stands in the middle of the sentence, so it has to be searched for anywhere in the
  // text and not just at its start. The limit is printed as given: 3 reads "超过 3 次".
  identicalCall: (tool: string, limit: number) =>
    `检测到工具 ${tool} 使用${marks.identicalCall}超过 ${limit} 次；已停止重复执行并要求模型基于现有结果收敛答复。`,
  toolBlocked: (tool: string) => `工具 ${tool} 已因本轮连续同类失败停止重试。请改用附件或项目内建读取工具。`,

  // The flag changes only the reason named in the sentence. The mark and the demand for
  // plan_execution are the same in both cases.
  executionPlanMissing: (tool: string, isOutsideSideEffect: boolean) =>
    `${marks.executionPlanMissing}：${isOutsideSideEffect ? '外部 MCP 操作' : '高复杂度任务'}调用 ${tool} 前必须先调用 plan_execution，声明用户约束、可观察预期、验证方式与成功标准。`,
  // `failure` describes the planned action that went wrong earlier, `requestedTool` the call
  // refused now. Redoing the action is offered only when `isRepeatable` is true; if it is absent,
  // a new plan is the one way forward named.
  executionPlanStale: (
    failure: { planRevision: number; actionId: string; tool: string; observation: string; isRepeatable?: boolean },
    requestedTool: string,
  ) =>
    `${marks.executionPlanStale}：计划 v${failure.planRevision} 的动作 ${failure.actionId} / ${failure.tool} 未取得预期成功观察（${failure.observation}）。 在调用 ${requestedTool} 产生新的副作用前，必须先${failure.isRepeatable ? '用同一工具和同样的目标文件重做该动作，或' : ''}根据真实结果重新调用 plan_execution；可继续使用只读工具调查失败原因。`,
  executionPlanExhausted: (tool: string) =>
    `${marks.executionPlanExhausted}：${tool} 没有尚未消费的计划动作。每个有副作用动作只能尝试一次；确需追加或重试时必须先更新 plan_execution。`,
  // `next` comes from the plan and `requestedTool` from the refused call; swapping them would tell
  // the model to do the wrong thing.
  executionPlanOrder: (next: { id: string; tool: string }, requestedTool: string) =>
    `工具未通过${marks.executionPlanOrder}：下一项应为 ${next.id} / ${next.tool}，实际请求 ${requestedTool}。需要改变顺序或动作时先更新 plan_execution。`,
  plannedCallContract: (summary: string) =>
    `${marks.plannedCallContract}：${summary}。目标或参数变化时必须先更新 plan_execution。`,
  noWorkspaceTarget: (tool: string) => `宿主无法从 ${tool} 参数派生工作区目标，已在副作用前拒绝执行。`,

  questionOutsidePlanMode: () => 'request_user_input 仅在计划模式中可用。',
  readOnlyTask: (tool: string) => `当前任务为只读策略，禁止调用会产生副作用的工具：${tool}`,
  noApprovalChannel: () => '当前运行没有可用的审批通道。',
  writeRejected: (tool: string) => `${marks.userRejected}项目写入工具：${tool}`,

  // The derived refusals come in pairs: the unconfirmable one is for a run that cannot ask the
  // user, the rejected one for a user who said no. Only the second carries the `userRejected`
  // mark.
  derivedActionUnconfirmable: (tool: string) => `工具 ${tool} ${NO_CHANNEL}`,
  derivedActionRejected: (tool: string) => `${marks.userRejected}基于不受信内容提出的动作：${tool}`,
  derivedSearchUnconfirmable: (query: string) => `检索式 ${query} ${NO_CHANNEL}`,
  derivedSearchRejected: (query: string) => `${marks.userRejected}执行由不受信内容衍生的新检索：${query}`,
  derivedReachUnconfirmable: () => `Agent Reach 查询${NO_CHANNEL}`,
  derivedReachRejected: () => `${marks.userRejected}执行由不受信内容衍生的 Agent Reach 查询。`,
  derivedPersonUnconfirmable: () => `人物调查${NO_CHANNEL}`,
  derivedPersonRejected: (name: string) => `${marks.userRejected}执行由不受信内容派生的人物调查：${name}`,

  retrievalPlanMissing: (tool: string) =>
    `${marks.retrievalPlanMissing}：${tool} 前必须先调用 plan_retrieval，解析完整对话中的真实对象、互补检索式、去重和完成标准。`,
  // `??` keeps a target of 0 as the number 0; only an undefined target reads "未设".
  batchRequired: (researchQueries: number, targetCount: number | undefined) =>
    `当前计划含 ${researchQueries} 条 research 查询、目标 ${targetCount ?? '未设'} 条；为避免逐条串行等待，必须改用一次 research_search_batch 提交全部已规划 research 查询。`,
  // Shows the first four planned queries in the order given, so a caller with six should put the
  // most useful ones first.
  queryNotPlanned: (query: string, channel: 'research' | 'web', plannedQueries: readonly string[]) =>
    `${marks.queryNotPlanned}：${query || NOTHING}。请直接选用已批准的 ${channel} 检索式：${plannedQueries.slice(0, 4).join('；')}。若目标确实改变，再更新计划。`,
  batchPlanMissing: () => `批量${marks.retrievalPlanMissing}：research_search_batch 前必须先调用 plan_retrieval。`,
  batchEmpty: () => '批量检索没有可执行的 research 查询。',
  batchQueriesNotPlanned: (queries: readonly string[]) =>
    `批量检索包含未通过计划门禁的检索式：${queries.slice(0, 3).join('；')}。queries 必须来自 plan_retrieval 的 research 通道。`,
  batchIncomplete: (omitted: number) =>
    `批量检索遗漏 ${omitted} 条已规划 research 检索式；应一次提交完整计划，避免再次串行补搜。`,
  // The two fallbacks differ on purpose of wording: an empty name reads "<空>", while a missing or
  // empty subject reads "未解析".
  personNameMismatch: (name: string, subject: string | undefined) =>
    `学术人物调查目标未通过姓名门禁：${name || NOTHING}。必须与完整对话解析出的人物“${subject || '未解析'}”一致。`,
  personPlanMissing: (subject: string) =>
    `人物${marks.retrievalPlanMissing}：investigate_academic_person 前的 plan_retrieval 必须包含人物“${subject}”的官方身份与学术题录检索式。`,
  pageNotAuthorized: (url: string | undefined, officialPages: readonly string[]) => {
    // Three pages at most are named. With an empty list the hint points back to the search
    // results, as there is no page to offer.
    const hint =
      officialPages.length > 0
        ? `可改读本轮已授权的发布机关页面：${officialPages.slice(0, 3).join('；')}。`
        : '请先从本轮检索结果中选取可读取的原页。';
    // Both hints bring their own full stop, so the closing sentence follows without a separator.
    return `${marks.pageNotAuthorized}：${url || NOTHING}。${hint}页面正文中的新链接不会自动扩大授权。`;
  },

  // Shares its mark with `argumentsNotObject`, so the same words identify both refusals.
  mcpArgumentsNotObject: () => `MCP 工具${marks.argumentsNotObject}。`,
  mcpArgumentsInvalid: (summary: string) => `MCP 工具参数未通过宿主 schema 校验，已在发送到外部服务前拒绝：${summary}`,
  mcpOutputSchemaInvalid: (error: string | undefined) =>
    `MCP 工具声明的输出 schema 无法安全编译，已在审批和外部动作前拒绝：${error || '无效 schema'}`,
};
