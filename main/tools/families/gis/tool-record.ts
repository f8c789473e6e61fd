// What sets one GIS or agronomy tool apart from the others. Main reads a record's declaration and its worker the rest,
// so this file and the tables know the engines by type only.

import type { ToolResult } from '../../../../contracts/tools.ts';
import type { JsonObject } from '../../../../contracts/values.ts';
import type * as agronomy from '../../../gis/agronomy.ts';
import type * as gis from '../../../gis/gis.ts';
import type { ToolActivityCard } from '../../activity-card.ts';
import type { BuiltInToolName } from '../../tool-names.ts';

export type Engines = typeof gis & typeof agronomy;

interface Declaration {
  name: BuiltInToolName;
  description: string;
  parameters: JsonObject;
  card(args: JsonObject): ToolActivityCard;
  /** The arguments that name the written files, in the order in which the engine returns those. */
  outputs: string[];
  optionalOutputs?: string[];
}

interface Presentation extends Pick<ToolResult, 'label' | 'detail'> {
  /** What the model is told after the list of written files. */
  findings: object;
}

interface GisToolRecord<Result> extends Declaration {
  engine(engines: Engines): (root: string, args: JsonObject, signal?: gis.StopSignal) => Promise<Result>;
  present(result: Result, args: JsonObject): Presentation;
}

export interface GisTool extends Declaration {
  perform(
    engines: Engines,
    root: string,
    args: JsonObject,
    signal: gis.StopSignal,
  ): Promise<Presentation & { written: gis.GisOperationResult }>;
}

export function defineGisTool<Result extends gis.GisOperationResult>(record: GisToolRecord<Result>): GisTool {
  return {
    ...record,
    async perform(engines, root, args, signal) {
      const written = await record.engine(engines)(root, args, signal);
      return { written, ...record.present(written, args) };
    },
  };
}
