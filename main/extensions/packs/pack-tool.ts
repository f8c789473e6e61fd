/*
 * Gives packs one shape for their tools and the small schemas those tools share. packTool builds
 * zod objects from plain field shapes and returns a PackTool whose run parses the raw arguments
 * before the tool's own code sees them. The bound folder and fetch reach a tool through
 * PackContext.
 */
import { z } from 'zod';
import type { JsonObject } from '../../../contracts/values.ts';

export interface PackContext {
  /** The real path of the folder that the pack is bound to. */
  workspacePromise?: Promise<string>;
  fetch: typeof fetch;
}

export interface PackTool {
  name: string;
  description: string;
  input: z.ZodObject;
  output: z.ZodObject;
  run(args: JsonObject, context: PackContext): Promise<JsonObject>;
}

type Fields<Shape extends z.ZodRawShape> = z.output<z.ZodObject<Shape>>;

export function packTool<Input extends z.ZodRawShape, Output extends z.ZodRawShape>(tool: {
  name: string;
  description: string;
  input: Input;
  output: Output;
  /**
   * NoInfer ties the result to the declared output shape, so a result that doesn't fit is a type
   * error.
   */
  run(args: Fields<Input>, context: PackContext): Fields<NoInfer<Output>> | Promise<Fields<NoInfer<Output>>>;
}): PackTool {
  const input = z.object(tool.input);
  return {
    ...tool,
    input,
    output: z.object(tool.output),
    // Parsing fills in defaults and turns bad input into a rejected promise; the result isn't
    // checked against output here.
    run: async (args, context) => tool.run(input.parse(args), context),
  };
}

export const boundedText = (min: number, max: number) => z.string().min(min).max(max);
export const countUpTo = (max: number, fallback: number) => z.int().min(1).max(max).default(fallback);
export const textList = z.array(z.string());
export const nullableNumber = z.number().nullable();

export const splitLines = (text: string) => text.split(/\r?\n/);

/** The values that occur more than once, in the order of their first appearance. */
export function repeatedValues(values: string[]): string[] {
  return values.filter((value, index) => values.indexOf(value) === index && values.lastIndexOf(value) > index);
}
