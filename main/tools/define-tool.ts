import { markNothingDone, nothingDoneError } from '../../contracts/errors.ts';
import { type AgentToolDefinition, classifyBuiltInTool, type ToolResult } from '../../contracts/tools.ts';
import type { JsonObject } from '../../contracts/values.ts';
import type { ToolActivityCard } from './activity-card.ts';
import type { AgentToolServices } from './services.ts';
import type { BuiltInToolName } from './tool-names.ts';

export interface ToolContext {
  /** The task's workspace folder. */
  root: string;
  services: AgentToolServices;
  signal?: AbortSignal;
}

interface ToolDescription extends AgentToolDefinition {
  name: BuiltInToolName;
  /** Absent: the generic card. Must not fail, whatever the arguments. */
  card?(args: JsonObject): ToolActivityCard;
  /** A run whose services lack this member is not offered the tool. */
  offeredWith?: keyof AgentToolServices;
}

export interface AgentTool extends ToolDescription {
  run(args: JsonObject, context: ToolContext): Promise<ToolResult>;
}

interface SingleStepTool extends ToolDescription {
  prepare?: undefined;
  run(args: JsonObject, context: ToolContext): ToolResult | Promise<ToolResult>;
}

interface PreparedTool<Input> extends ToolDescription {
  /** Reads, checks and asks for approval, but changes nothing: whatever it raises lets the run go on. */
  prepare(args: JsonObject, context: ToolContext): Input | Promise<Input>;
  /** Acts. An error that is not marked `nothingDone` leaves the effect uncertain and ends the run. */
  run(input: Input, context: ToolContext): Promise<ToolResult>;
}

/** Runs a step that changes nothing, and marks its failure accordingly. */
export async function withoutEffect<Result>(step: () => Result | Promise<Result>): Promise<Result> {
  try {
    return await step();
  } catch (error) {
    throw markNothingDone(error);
  }
}

/** One tool as one record. Tools with side effects split their work into `prepare` and `run`. */
export function defineTool<Input>(tool: PreparedTool<Input>): AgentTool;
export function defineTool(tool: SingleStepTool): AgentTool;
export function defineTool<Input>(tool: SingleStepTool | PreparedTool<Input>): AgentTool {
  const perform = async (args: JsonObject, context: ToolContext) => {
    if (!tool.prepare) return tool.run(args, context);
    return tool.run(await withoutEffect(() => tool.prepare(args, context)), context);
  };
  const isReadOnly = classifyBuiltInTool(tool.name) === 'read-only';
  return { ...tool, run: isReadOnly ? (args, context) => withoutEffect(() => perform(args, context)) : perform };
}

export function requireService<Service>(service: Service | undefined, refusal: string): Service {
  if (service === undefined) throw nothingDoneError(refusal);
  return service;
}
