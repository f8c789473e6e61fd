// The agent reads and manages the user's automations. Every change is approved first.

import { basename } from 'node:path';
import {
  AUTOMATION_DESTINATIONS,
  type AutomationInput,
  type AutomationRecord,
  type AutomationSchedule,
  MAX_AUTOMATION_NAME_LENGTH,
  manualLaunchError,
} from '../../../contracts/automations.ts';
import {
  describeAutomationSchedule,
  nextAutomationOccurrence,
  normalizeSchedule,
  toZonedWallClock,
} from '../../../contracts/schedule.ts';
import { argumentValueLabel } from '../../../contracts/tool-arguments.ts';
import type { ApprovalDraft, ToolResult } from '../../../contracts/tools.ts';
import { type JsonObject, oneOf } from '../../../contracts/values.ts';
import { shownText } from '../activity-card.ts';
import { choiceValue, stringArgument } from '../arguments.ts';
import { defineTool, requireService, type ToolContext } from '../define-tool.ts';
import { choice, flag, objectSchema, text } from '../schema.ts';
import type { AutomationContext } from '../services.ts';

/**
 * These three limits bound what one listing puts into the model's context; the stored automations
 * keep their full prompts and runs.
 */
const MAX_LISTED = 50;
const MAX_LISTED_RUNS = 12;
const MAX_LISTED_PROMPT_CHARS = 2_000;
const MAX_APPROVAL_PROMPT_CHARS = 500;
const SCHEDULE_TYPES = ['once', 'rrule'] as const;
const PERMISSIONS = ['read-only', 'workspace-write'] as const;
const ACTIONS = ['pause', 'resume', 'run-now'] as const;

/**
 * Keyed by ACTIONS, so an action added there without its words fails the type check.
 */
const actionWords: Record<(typeof ACTIONS)[number], { title: string; done: string; description: string }> = {
  pause: { title: '暂停自动化', done: '已暂停自动化', description: '暂停后不再自动运行，可随时恢复。' },
  resume: { title: '恢复自动化', done: '已恢复自动化', description: '恢复后按原计划自动运行。' },
  'run-now': { title: '立即运行自动化', done: '已立即运行自动化', description: '将立即创建并排队一次无人值守运行。' },
};
/**
 * The h23 cycle writes midnight as 00, never as 24.
 */
const CLOCK = {
  weekday: 'short',
  year: 'numeric',
  month: 'numeric',
  day: 'numeric',
  hour: '2-digit',
  minute: '2-digit',
  hourCycle: 'h23',
} as const;

const idParameter = text('list_automations 返回的自动化 id');
/**
 * A missing service raises an error marked nothingDone, so the run can go on without it.
 */
const needed = <Service>(service: Service | undefined) => requireService(service, '当前运行环境未启用完整自动化服务。');

/** Fails at once without an approval channel. The function that it gives fails with `refusal` unless the user agrees. */
function approvalStep({ services, signal }: ToolContext, refusal: string) {
  const requestApproval = needed(services.requestApproval);
  return async (draft: ApprovalDraft) => {
    // A plain error is enough because the returned function is called within `prepare`, where
    // defineTool marks whatever is raised as nothingDone. Called from `run`, the same refusal
    // would count as an uncertain effect.
    if (!(await requestApproval(draft, signal))) throw new Error(refusal);
  };
}

/** What the user is asked about: a model names an automation by its id alone. */
async function findStored(list: () => Promise<AutomationRecord[]>, id: string): Promise<AutomationRecord> {
  const stored = (await list()).find((record) => record.id === id);
  if (!stored) throw new Error('要更新的自动化不存在，请重新读取自动化清单。');
  return stored;
}

/**
 * Without an instant the label ends in 暂无. The replacement puts a space between the date and the
 * weekday, which the locale format joins.
 */
function nextRunLabel(instant: string | undefined, timeZone: string): string {
  const time = instant && new Date(instant).toLocaleString('zh-CN', { ...CLOCK, timeZone });
  return `下次运行 ${time?.replace('周', ' 周') ?? '暂无'}`;
}

function describeTimes(given: AutomationSchedule): string {
  const schedule = normalizeSchedule(given);
  // Counted from the present moment, so the user approves the next run that is really due and not
  // the start of a plan that may lie in the past.
  const next = nextAutomationOccurrence(schedule, Date.now());
  return `${describeAutomationSchedule(schedule)} · ${nextRunLabel(next, schedule.timezone)}`;
}

/**
 * The output gives the model the object as JSON, while label and detail are for the card.
 */
function written(output: object, label: string, detail: string): ToolResult {
  return { output: JSON.stringify(output), label, detail, kind: 'write' };
}

const listAutomations = defineTool({
  name: 'list_automations',
  description:
    '读取 Quillfen 的自动化清单，包括各自动化的状态、下次运行时间和最近的运行记录。用户询问已有的定时任务、它们的结果或状态时使用。只读。读取之后要更改、暂停或删除时，在同一次回复中先调用 plan_execution，以 json-equals 断言该自动化的 id，再调用相应工具。',
  parameters: objectSchema({}),
  card: () => ({ label: '读取自动化计划', kind: 'read', detail: '正在核对状态、下次运行与最近结果。' }),
  async run(_args, { services }) {
    const records = await requireService(services.listAutomations, '当前运行环境未启用自动化服务。')();
    // Cuts copies: the spread makes a new object for each record, so the ones the service returned
    // stay as they are.
    const automations = records.slice(0, MAX_LISTED).map((record) => ({
      ...record,
      prompt: record.prompt.slice(0, MAX_LISTED_PROMPT_CHARS),
      runs: record.runs.slice(0, MAX_LISTED_RUNS),
    }));
    return {
      output: JSON.stringify({ count: automations.length, automations }),
      label: '已读取自动化计划',
      detail: `当前共有 ${automations.length} 个自动化。`,
      kind: 'read',
    };
  },
});

/** What an update may leave out. In another time zone a time stays what the clock showed. */
function keptTimes(stored: AutomationSchedule | undefined, timezone: string) {
  if (!stored) return {};
  const instant = stored.type === 'once' ? stored.runAt : stored.startsAt;
  // In the same zone the stored text passes through untouched. In another, the time is first
  // turned into what the old zone's clock showed, to be read in the new zone: midnight UTC stored
  // for Asia/Shanghai becomes 08:00, and a move to UTC then means 08:00 UTC.
  const time = timezone === stored.timezone ? instant : toZonedWallClock(instant, stored.timezone);
  // A single run's time also serves as startsAt, so that adding a rule is enough to make it
  // repeat. The other way round nothing is kept for runAt: a start in the past would be no
  // sensible time for a single run.
  return stored.type === 'once' ? { runAt: time, startsAt: time } : { startsAt: time, rrule: stored.rrule };
}

/** The texts pass unparsed; the registry judges them. */
function readSchedule(args: JsonObject, defaultZone: string, stored?: AutomationSchedule): AutomationSchedule {
  const given = (name: string) => stringArgument(args, name, false);
  // An empty text counts as not given, here and in `read`, so it falls through to the stored
  // value.
  const timezone = given('timezone') || stored?.timezone || defaultZone;
  // Lets an update name just the new rule or time: a given rrule implies a repeating plan, else a
  // given runAt a single one, else the type stays. For a new automation nothing is implied, so
  // scheduleType must be given.
  const impliedType = stored && ((given('rrule') && 'rrule') || (given('runAt') && 'once') || stored.type);
  const type = choiceValue(SCHEDULE_TYPES, args.scheduleType ?? impliedType, 'scheduleType 必须是 once 或 rrule。');
  const kept: { runAt?: string; startsAt?: string; rrule?: string } = keptTimes(stored, timezone);
  // The last call is reached when neither the arguments nor the stored plan hold a value; it is
  // there to raise the error for the missing argument, such as 缺少工具参数：startsAt。
  const read = (name: keyof typeof kept) => given(name) || kept[name] || stringArgument(args, name);
  if (type === 'once') return { type, runAt: read('runAt'), timezone };
  return { type, startsAt: read('startsAt'), rrule: read('rrule'), timezone };
}

function projectsOf(args: JsonObject, path: string, stored?: AutomationRecord): AutomationInput['projects'] {
  // Stored projects are kept whole, including their environment, so the environment argument
  // matters just for a new automation or one that had no projects of its own.
  if (stored?.destination === 'new-task' && stored.projects.length > 0) return stored.projects;
  // A value other than `worktree` falls back to `local` without an error.
  return [{ name: basename(path), path, environment: oneOf(['worktree'], args.environment, 'local'), enabled: true }];
}

/**
 * Builds the complete input, not a patch: what an update leaves out is filled in from the stored
 * record. Each value is settled here, before approval, so that the user is asked about exactly
 * what will be saved.
 */
async function readSaveInput(
  args: JsonObject,
  here: AutomationContext,
  list: () => Promise<AutomationRecord[]>,
): Promise<AutomationInput> {
  // An empty id means a new automation; an id that isn't in the list is refused and never creates
  // one.
  const id = stringArgument(args, 'id', false) || undefined;
  const stored = id ? await findStored(list, id) : undefined;
  // Required just for a new automation. In an update, a missing or empty name falls back to the
  // stored one, and the prompt does likewise.
  const name = stringArgument(args, 'name', !stored) || (stored?.name ?? '');
  const prompt = stringArgument(args, 'prompt', !stored) || (stored?.prompt ?? '');
  const destination = choiceValue(
    AUTOMATION_DESTINATIONS,
    args.destination ?? stored?.destination,
    'destination 必须是 new-task 或 existing-task。',
  );
  // Naming a destination ties the automation to the calling task. An update that doesn't mention
  // it keeps the stored task, so editing from another conversation doesn't move the automation
  // there.
  const taskId = args.destination === undefined ? stored?.taskId : here.taskId;
  const schedule = readSchedule(args, here.timezone, stored?.schedule);
  return {
    id,
    name,
    prompt,
    destination,
    taskId: destination === 'existing-task' ? taskId : undefined,
    projects: destination === 'new-task' ? projectsOf(args, here.workspacePath, stored) : [],
    permission: oneOf(PERMISSIONS, args.permission, stored?.permission ?? 'read-only'),
    schedule,
    notify: typeof args.notify === 'boolean' ? args.notify : (stored?.notify ?? true),
  };
}

const createOrUpdateAutomation = defineTool({
  name: 'create_or_update_automation',
  description:
    '创建或更新一个持久自动化。仅在用户明确要求定时、周期性运行或修改已有自动化时使用；调用后会向用户显示审批。更新时填写 id 和要改的参数即可，其余保持不变；创建时必须提供 name、prompt、destination 和 scheduleType。new-task 默认在当前项目运行，existing-task 会回到当前对话。计划可以是单次时间，或 FREQ 为 MINUTELY、HOURLY、DAILY、WEEKLY、MONTHLY 的 RFC 5545 RRULE。',
  parameters: objectSchema({
    id: text('更新时填写 list_automations 返回的 id；创建时省略'),
    name: text('简短、稳定的名称'),
    prompt: text('每次运行都能独立理解的完整、持久的指令：写清检查什么、什么算重要结果、何时停止'),
    destination: choice(
      AUTOMATION_DESTINATIONS,
      'new-task：每次运行新建一个结果任务；existing-task：每次运行回到当前任务',
    ),
    scheduleType: choice(SCHEDULE_TYPES, 'once：单次运行；rrule：按规则重复'),
    runAt: text('单次运行的 ISO 8601 时间，创建 once 计划时必填；不带时区时按 timezone 理解'),
    startsAt: text('重复计划的 ISO 8601 开始时间，创建 rrule 计划时必填；不带时区时按 timezone 理解'),
    rrule: text(
      'RFC 5545 RRULE，创建 rrule 计划时必填，例如 FREQ=DAILY;BYHOUR=9;BYMINUTE=0。支持 INTERVAL、BYDAY（不带序号）、BYHOUR、BYMINUTE、BYMONTHDAY（1–31）、COUNT（从 startsAt 算起）和 UNTIL',
    ),
    timezone: text('IANA 时区，创建时默认为当前系统时区'),
    environment: choice(['local', 'worktree'], '新任务直接在当前项目中工作，或使用独立的 worktree；默认 local'),
    permission: choice(PERMISSIONS, '无人值守权限，默认 read-only；workspace-write 只允许项目内可审计的写入'),
    notify: flag('完成或失败时是否发送桌面通知，默认 true'),
  }),
  card: (args) => ({
    label: '等待批准自动化计划',
    kind: 'write',
    detail: shownText(args.name, '计划参数待核验', MAX_AUTOMATION_NAME_LENGTH),
  }),
  // The services are fetched first, so a missing one is refused before the user is bothered with a
  // request.
  async prepare(args, context) {
    const { services } = context;
    const toolName = 'create_or_update_automation';
    const save = needed(services.saveAutomation);
    const approve = approvalStep(context, '用户未批准自动化计划。');
    const input = await readSaveInput(args, needed(services.automationContext), needed(services.listAutomations));
    const inWords = (name: 'destination' | 'permission') => argumentValueLabel(toolName, name, input[name]);
    // The request shows the effective prompt, cut to 500 characters, even when an update left it
    // out; `input` keeps the full text. The description is worked out before the call, so an error
    // in describing the times also comes before the question.
    await approve({
      title: input.id ? '更新自动化计划' : '创建自动化计划',
      description: `${input.name} · ${inWords('destination')} · ${inWords('permission')}\n${describeTimes(input.schedule)}`,
      toolName,
      arguments: { ...args, prompt: input.prompt.slice(0, MAX_APPROVAL_PROMPT_CHARS) },
    });
    // Hands on the finished input, so `run` neither reads the arguments again nor can save
    // something other than what was approved.
    return { save, input };
  },
  async run({ save, input }) {
    const record = await save(input);
    const label = input.id ? '已更新自动化计划' : '已创建自动化计划';
    // Name and next run come from the record that the service returned, not from the input.
    return written(record, label, `${record.name} · ${nextRunLabel(record.nextRunAt, record.schedule.timezone)}`);
  },
});

const setAutomationStatus = defineTool({
  name: 'set_automation_status',
  description: '暂停、恢复或立即运行一个已有的自动化。仅在用户明确要求时使用；调用后会向用户显示审批。',
  parameters: objectSchema(
    { id: idParameter, action: choice(ACTIONS, 'pause：暂停；resume：恢复；run-now：立即运行一次，不改变原有计划') },
    ['id', 'action'],
  ),
  card: (args) => ({
    label: '等待批准自动化操作',
    kind: 'write',
    detail: `操作：${argumentValueLabel('set_automation_status', 'action', shownText(args.action, '待核验'))}`,
  }),
  // Status and launch services are both required whatever the action, so a run that lacks either
  // one refuses all three actions.
  async prepare(args, context) {
    const setStatus = needed(context.services.setAutomationStatus);
    const runNow = needed(context.services.runAutomationNow);
    const approve = approvalStep(context, '用户未批准自动化操作。');
    const id = stringArgument(args, 'id');
    const action = choiceValue(ACTIONS, args.action, '自动化 action 无效。');
    // Looked up for the name in the request and to refuse an unknown id before asking.
    const { name } = await findStored(needed(context.services.listAutomations), id);
    const { title, description } = actionWords[action];
    await approve({
      title,
      description: `${name} · ${description}`,
      toolName: 'set_automation_status',
      arguments: { id, action },
    });
    return { setStatus, runNow, id, action };
  },
  async run({ setStatus, runNow, id, action }) {
    const { done } = actionWords[action];
    if (action !== 'run-now') {
      const record = await setStatus(id, action === 'pause' ? 'paused' : 'active');
      return written(record, done, record.name);
    }
    // The service answers with a list of automations, of which just this one matters.
    const record = (await runNow(id)).find((listed) => listed.id === id);
    // By now the launch has been requested, so this error isn't one that says nothing was done.
    if (!record) throw new Error('自动化不存在。');
    const error = manualLaunchError(record);
    // A launch that started nothing is returned as a failed result, not thrown, so the model can
    // read the reason and carry on.
    if (error) return { ...written({ ok: false, id, error }, '自动化未能运行', error), failed: true };
    return written(record, done, record.name);
  },
});

const deleteAutomation = defineTool({
  name: 'delete_automation',
  description:
    '永久删除一个自动化的计划定义，不会删除它已经产生的任务。仅在用户明确要求时使用；调用后会向用户显示审批。',
  parameters: objectSchema({ id: idParameter }, ['id']),
  card: () => ({ label: '等待批准删除自动化', kind: 'write', detail: '将保留既有结果任务。' }),
  // Same order as for the other changes: services, id, lookup, question. The removal itself waits
  // for `run`.
  async prepare(args, context) {
    const remove = needed(context.services.deleteAutomation);
    const approve = approvalStep(context, '用户未批准删除自动化。');
    const id = stringArgument(args, 'id');
    const { name } = await findStored(needed(context.services.listAutomations), id);
    const description = `${name} · 将永久删除计划定义，但保留既有结果任务。`;
    await approve({ title: '删除自动化', description, toolName: 'delete_automation', arguments: { id } });
    return { remove, id };
  },
  async run({ remove, id }) {
    await remove(id);
    // The service's result isn't used here, so the output is made from the id.
    return written({ ok: true, id }, '已删除自动化', '既有结果任务已保留。');
  },
});

export const automationTools = [listAutomations, createOrUpdateAutomation, setAutomationStatus, deleteAutomation];
