/*
 * Derives the limits of a run from its context size and environment variables, then counts usage
 * against them. Requests, tool calls and subtasks are checked before they are counted; tokens,
 * bytes and cost are counted first, since they have already been spent. Reaching one of these
 * limits is allowed and passing it throws, while `shouldConverge` gives an earlier sign without
 * throwing. The counters share one clock, which stands while the user is being asked.
 */
import {
  DEFAULT_CONTEXT_BUDGET_TOKENS,
  MAX_CONTEXT_BUDGET_TOKENS,
  MIN_CONTEXT_BUDGET_TOKENS,
} from '../../contracts/settings.ts';
import { clamp } from '../../contracts/values.ts';
import type { TokenUsage } from '../providers/providers.ts';

const MINUTE_MS = 60_000;
const MIB = 1024 * 1024;
const MILLION = 1_000_000;
/**
 * Of 768,000 input tokens, convergence begins at 691,200.
 */
const CONVERGE_SHARE = 0.9;
const CONVERGE_MARGIN_MS = 30_000;
/**
 * Keeps out what `Number` would also accept, such as '0x10' or 'Infinity'.
 */
const DECIMAL = /^[+-]?(\d+\.?\d*|\.\d+)(e[+-]?\d+)?$/i;

const LIMIT_NAMES = {
  'wall-clock': '总运行时间',
  'model-requests': '模型请求次数',
  'tool-calls': '工具调用次数',
  'input-tokens': '累计输入 token',
  'output-tokens': '累计输出 token',
  'network-bytes': '网络读取量',
  subtasks: '协作子任务数',
  cost: '估算费用',
};

export type RunBudgetLimit = keyof typeof LIMIT_NAMES;

export interface RunBudgetLimits {
  maxWallClockMs: number;
  maxModelRequests: number;
  maxToolCalls: number;
  maxInputTokens: number;
  maxOutputTokens: number;
  maxNetworkBytes: number;
  maxSubtasks: number;
  /**
   * Left undefined, there is no limit on cost.
   */
  maxCostUsd?: number;
  inputUsdPerMillionTokens?: number;
  outputUsdPerMillionTokens?: number;
}

interface RunUsage {
  modelRequests: number;
  toolCalls: number;
  inputTokens: number;
  outputTokens: number;
  networkBytes: number;
  subtasks: number;
  estimatedCostUsd: number;
}

/**
 * Carries limits and usage side by side, so a reader can compare them without the budget itself.
 */
export interface RunBudgetSnapshot extends RunBudgetLimits, RunUsage {
  startedAt: string;
  /** Without the time in which the clock stood. */
  elapsedMs: number;
  /** The cost counts as a limit only when there is a price to estimate it by. */
  costBudgetActive: boolean;
  exhausted?: RunBudgetLimit;
}

export class RunBudgetExceededError extends Error {
  override readonly name = 'RunBudgetExceededError';

  constructor(
    readonly limit: RunBudgetLimit,
    readonly snapshot: RunBudgetSnapshot,
  ) {
    super(
      `本轮已达到${LIMIT_NAMES[limit]}预算，任务已安全停止并保留现有结果。可以调整预算或发送“继续”从当前上下文接续；不得把预算耗尽视为任务完成。`,
    );
  }
}

/** A blank value reads as 0. */
function readNumber(variable: string | undefined): number | undefined {
  const text = variable?.trim();
  // An unset variable and text that isn't a decimal number give `undefined`; a blank one skips the
  // pattern and becomes 0 below.
  if (text === undefined || (text && !DECIMAL.test(text))) return undefined;
  // '1e999' fits the pattern but overflows to Infinity, so it counts as unreadable.
  return Number.isFinite(Number(text)) ? Number(text) : undefined;
}

/**
 * An unreadable value gives the fallback, whereas a readable one outside the range moves to its
 * nearest end: '1e4' tool calls become 512, and a blank value becomes the minimum.
 */
function integerLimit(variable: string | undefined, fallback: number, minimum: number, maximum: number): number {
  const value = readNumber(variable);
  return value === undefined ? fallback : clamp(Math.round(value), minimum, maximum);
}

/**
 * Unlike `integerLimit`, a value below the minimum is dropped, not raised: a cost limit of 0.005
 * USD means none. A price of 0 is kept, because its minimum is 0.
 */
function optionalAmount(variable: string | undefined, minimum: number, cap: number): number | undefined {
  const value = readNumber(variable);
  return value === undefined || value < minimum ? undefined : Math.min(value, cap);
}

export function defaultRunBudget(contextBudgetTokens?: number, env = process.env): RunBudgetLimits {
  const context = clamp(
    Math.round(contextBudgetTokens || DEFAULT_CONTEXT_BUDGET_TOKENS),
    MIN_CONTEXT_BUDGET_TOKENS,
    MAX_CONTEXT_BUDGET_TOKENS,
  );
  // Each request sends the conversation again, so the total is a multiple of the context: 128,000
  // gives 768,000, and from about 333,000 on the cap of 2,000,000 holds.
  const defaultInputTokens = Math.min(2 * MILLION, 6 * context);
  return {
    maxWallClockMs: integerLimit(env.QUILLFEN_MAX_RUN_WALL_MS, 30 * MINUTE_MS, MINUTE_MS, 24 * 60 * MINUTE_MS),
    maxModelRequests: integerLimit(env.QUILLFEN_MAX_RUN_MODEL_REQUESTS, 32, 2, 128),
    maxToolCalls: integerLimit(env.QUILLFEN_MAX_RUN_TOOL_CALLS, 64, 1, 512),
    maxInputTokens: integerLimit(env.QUILLFEN_MAX_RUN_INPUT_TOKENS, defaultInputTokens, context, 8 * MILLION),
    maxOutputTokens: integerLimit(env.QUILLFEN_MAX_RUN_OUTPUT_TOKENS, 64_000, 2_000, MILLION),
    maxNetworkBytes: integerLimit(env.QUILLFEN_MAX_RUN_NETWORK_BYTES, 128 * MIB, MIB, 2 ** 31 - 1),
    maxSubtasks: integerLimit(env.QUILLFEN_MAX_RUN_SUBTASKS, 6, 0, 64),
    maxCostUsd: optionalAmount(env.QUILLFEN_MAX_RUN_COST_USD, 0.01, 10_000),
    inputUsdPerMillionTokens: optionalAmount(env.QUILLFEN_INPUT_USD_PER_MILLION_TOKENS, 0, 100_000),
    outputUsdPerMillionTokens: optionalAmount(env.QUILLFEN_OUTPUT_USD_PER_MILLION_TOKENS, 0, 100_000),
  };
}

/**
 * Missing, NaN and negative amounts become 0. A NaN in a counter would make its later comparisons
 * false and so switch the limit off; a negative amount would give budget back.
 */
const amountOf = (value: number | undefined) => Math.max(0, value || 0);

/** Begins at the system's time and then goes on evenly: setting the clock, or a night's sleep, uses up no run. */
function steadyClock(): () => number {
  const offsetMs = Date.now() - performance.now();
  return () => Math.round(offsetMs + performance.now());
}

/** The hard limits of one run. Every operation that records something throws once the run's time is up. */
export class RunBudget {
  private readonly limits: RunBudgetLimits;
  private readonly startedAtMs: number;
  private readonly used: RunUsage = {
    modelRequests: 0,
    toolCalls: 0,
    inputTokens: 0,
    outputTokens: 0,
    networkBytes: 0,
    subtasks: 0,
    estimatedCostUsd: 0,
  };
  /**
   * Names the limit that failed last. It is only a report: later calls are checked against the
   * counters and the clock again, not against this field.
   */
  private exhausted?: RunBudgetLimit;
  /**
   * Set only while the clock stands; the time of finished pauses is summed in `stoppedForMs`.
   */
  private stoppedAtMs?: number;
  private stoppedForMs = 0;

  /**
   * With `startedAt` the run counts from that earlier moment, so `nowMs` must then give
   * milliseconds since 1970 as `Date.parse` does. Without it the scale of the clock doesn't matter
   * for the elapsed time.
   */
  constructor(
    limits: RunBudgetLimits,
    startedAt?: string,
    private readonly nowMs: () => number = steadyClock(),
  ) {
    // A copy, so that changes to the caller's object don't move the limits of a running run.
    this.limits = { ...limits };
    this.startedAtMs = startedAt ? Date.parse(startedAt) : nowMs();
  }

  /** The time that the user takes to answer is not the run's. */
  async withClockStopped<T>(wait: () => Promise<T>): Promise<T> {
    // Within a pause the outer call already keeps the time; measuring again would subtract the
    // same minutes twice.
    if (this.stoppedAtMs !== undefined) return wait();
    const stoppedAtMs = this.nowMs();
    this.stoppedAtMs = stoppedAtMs;
    try {
      return await wait();
    } finally {
      // Stopped at minute 10 and resumed at minute 25, this adds 15, so the elapsed time goes on
      // from 10. In `finally`, so that a question that fails starts the clock again too.
      this.stoppedForMs += this.nowMs() - stoppedAtMs;
      this.stoppedAtMs = undefined;
    }
  }

  beginModelRequest(): void {
    this.admit('modelRequests', 1, this.limits.maxModelRequests, 'model-requests');
  }

  /** The calls of a round are admitted or refused together. */
  consumeToolCall(count = 1): void {
    this.admit('toolCalls', count, this.limits.maxToolCalls, 'tool-calls');
  }

  consumeSubtasks(count: number): void {
    this.admit('subtasks', count, this.limits.maxSubtasks, 'subtasks');
  }

  /** An estimate counts only as cost: against the token limits it would end long runs that are well within them. */
  recordModelUsage(usage: TokenUsage = {}): void {
    // Checked before counting: a reply that comes after the time is up throws and its tokens
    // aren't added.
    this.assertWallClock();
    const { limits, used } = this;
    used.inputTokens += Math.round(amountOf(usage.inputTokens));
    used.outputTokens += Math.round(amountOf(usage.outputTokens));
    // With an active cost limit the estimate, if there is one, is priced instead of the reported
    // tokens; otherwise the reported ones are.
    const priced = (this.activeCostLimit() !== undefined && usage.estimate) || usage;
    used.estimatedCostUsd +=
      (amountOf(priced.inputTokens) / MILLION) * (limits.inputUsdPerMillionTokens ?? 0) +
      (amountOf(priced.outputTokens) / MILLION) * (limits.outputUsdPerMillionTokens ?? 0);
    // Usage is already added here, so the snapshot in the error shows by how much it went over. If
    // several limits are passed at once, the first in this order is named.
    if (used.inputTokens > limits.maxInputTokens) this.fail('input-tokens');
    if (used.outputTokens > limits.maxOutputTokens) this.fail('output-tokens');
    if (used.estimatedCostUsd > (this.activeCostLimit() ?? Infinity)) this.fail('cost');
  }

  /**
   * For a cost known in USD: it needs no token price and is held directly against `maxCostUsd`.
   * Negative and non-finite amounts are ignored, but the time is still checked.
   */
  recordCost(usd: number): void {
    this.assertWallClock();
    if (!Number.isFinite(usd) || usd < 0) return;
    this.used.estimatedCostUsd += usd;
    if (this.used.estimatedCostUsd > (this.limits.maxCostUsd ?? Infinity)) this.fail('cost');
  }

  /**
   * The bytes have already been read, so they stay counted even when they pass the limit.
   */
  consumeNetworkBytes(bytes: number): void {
    this.assertWallClock();
    this.used.networkBytes += Math.round(amountOf(bytes));
    if (this.used.networkBytes > this.limits.maxNetworkBytes) this.fail('network-bytes');
  }

  /** A limit is so near that the model should be asked for its final answer. */
  shouldConverge(): boolean {
    const { limits, used } = this;
    return (
      used.modelRequests >= Math.max(1, limits.maxModelRequests - 1) ||
      used.toolCalls >= limits.maxToolCalls ||
      used.inputTokens >= CONVERGE_SHARE * limits.maxInputTokens ||
      used.outputTokens >= CONVERGE_SHARE * limits.maxOutputTokens ||
      used.estimatedCostUsd >= CONVERGE_SHARE * (this.activeCostLimit() ?? Infinity) ||
      this.elapsedMs() >= limits.maxWallClockMs - CONVERGE_MARGIN_MS
    );
  }

  /**
   * Copies plain values, so a snapshot already handed out doesn't change as the run goes on.
   */
  snapshot(): RunBudgetSnapshot {
    return {
      ...this.limits,
      startedAt: new Date(this.startedAtMs).toISOString(),
      elapsedMs: this.elapsedMs(),
      ...this.used,
      costBudgetActive: this.activeCostLimit() !== undefined,
      exhausted: this.exhausted,
    };
  }

  private elapsedMs(): number {
    // While the clock stands, the moment it stopped takes the place of the present. A start that
    // lies in the future gives 0, not a negative time.
    return Math.max(0, (this.stoppedAtMs ?? this.nowMs()) - this.startedAtMs - this.stoppedForMs);
  }

  private activeCostLimit(): number | undefined {
    const { maxCostUsd, inputUsdPerMillionTokens, outputUsdPerMillionTokens } = this.limits;
    // One known price is enough, and a price of 0 counts as known. With neither, tokens would
    // always cost 0, so no limit is reported as active.
    return (inputUsdPerMillionTokens ?? outputUsdPerMillionTokens) === undefined ? undefined : maxCostUsd;
  }

  /** For what is charged before it happens: a refusal counts nothing. */
  private admit(counter: keyof RunUsage, count: number, maximum: number, limit: RunBudgetLimit): void {
    this.assertWallClock();
    if (this.used[counter] + count > maximum) this.fail(limit);
    this.used[counter] += count;
  }

  private assertWallClock(): void {
    // Here reaching the limit is already too much, unlike with the counters, which may equal
    // theirs.
    if (this.elapsedMs() >= this.limits.maxWallClockMs) this.fail('wall-clock');
  }

  private fail(limit: RunBudgetLimit): never {
    // Set before the snapshot is taken, so the error's own snapshot names the limit as well.
    this.exhausted = limit;
    throw new RunBudgetExceededError(limit, this.snapshot());
  }
}
