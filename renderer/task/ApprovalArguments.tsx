/*
 * Draws the arguments of a tool call as names with their values. Records nest by calling the
 * component again, scalars become labels, and lists turn into a table, a bulleted list or raw
 * JSON, depending on their length and content. The tool name is handed down at every level because
 * labels are looked up with it.
 */
import type { ReactNode } from 'react';
import { argumentLabel, argumentValueLabel, withoutMachineMarks } from '../../contracts/tool-arguments.ts';
import { isRecord, type JsonObject } from '../../contracts/values.ts';

/** A longer list takes too long to draw and to read. It stands as it was sent. */
const MAX_LISTED = 200;
/** In characters of JSON. Longer values of records stand below each other, each with its name. */
const MAX_CELL = 18;

interface ApprovalArgumentsProps {
  toolName: string;
  args: JsonObject;
}

/** Each value stands in a row of its own beside its name, so that no text can pass for another argument. */
export function ApprovalArguments({ toolName, args }: ApprovalArgumentsProps) {
  const shown = Object.entries(withoutMachineMarks(toolName, args));
  // With no argument left, not even an empty list is drawn: delete_automation with just an id
  // shows nothing.
  if (shown.length === 0) return null;
  return (
    <dl className="arguments">
      {shown.map(([name, value]) => (
        <div key={name}>
          <dt>{argumentLabel(toolName, name)}</dt>
          <dd>{shownValue(toolName, name, value)}</dd>
        </div>
      ))}
    </dl>
  );
}

function shownValue(toolName: string, name: string, value: unknown): ReactNode {
  if (isRecord(value)) return <ApprovalArguments toolName={toolName} args={value} />;
  if (!Array.isArray(value)) return argumentValueLabel(toolName, name, value);
  // An empty list takes the label of an absent value, which the tests expect to be 无.
  if (value.length === 0) return argumentValueLabel(toolName, name, undefined);
  if (value.length > MAX_LISTED) return <pre className="code">{JSON.stringify(value)}</pre>;
  const rows = value
    .filter((entry) => isRecord(entry) || Array.isArray(entry))
    .map((entry) => withoutMachineMarks(toolName, entry));
  // Scalars were filtered out above, so fewer rows than entries means a mixed list, which cannot
  // be a table. The cell limit is lifted when no entry is a record.
  const isTable = rows.length === value.length && rows.every((row) => isTableRow(row, !value.some(isRecord)));
  if (isTable) return <ValueTable toolName={toolName} rows={rows} hasHead={value.every(isRecord)} />;
  return (
    <ul>
      {value.map((entry, index) => (
        <li key={index}>{shownValue(toolName, name, entry)}</li>
      ))}
    </ul>
  );
}

function isTableRow(row: JsonObject, isDataRow: boolean): boolean {
  // A nested object or list rules the table out. Null is let through first because its typeof is
  // 'object' too.
  return Object.values(row).every(
    (value) => value === null || (typeof value !== 'object' && (isDataRow || JSON.stringify(value).length <= MAX_CELL)),
  );
}

interface ValueTableProps {
  toolName: string;
  rows: JsonObject[];
  hasHead: boolean;
}

function ValueTable({ toolName, rows, hasHead }: ValueTableProps) {
  // Columns are the union of the keys in order of first appearance: {x: 1} and {x: 2, y: 3} give x
  // and y, and the first row leaves its y cell empty.
  const names = [...new Set(rows.flatMap((row) => Object.keys(row)))];
  return (
    <div className="table">
      <table>
        {hasHead && (
          <thead>
            <tr>
              {names.map((name) => (
                <th key={name}>{argumentLabel(toolName, name)}</th>
              ))}
            </tr>
          </thead>
        )}
        <tbody>
          {rows.map((row, index) => (
            <tr key={index}>
              {names.map((name) => (
                <td key={name}>{name in row && argumentValueLabel(toolName, name, row[name])}</td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}
