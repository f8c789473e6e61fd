import { mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { Database, Statement } from 'better-sqlite3';
import type { JsonObject } from '../../../contracts/values.ts';
import { migrate } from './schema.ts';

const SETTINGS = ['journal_mode = WAL', 'synchronous = FULL', 'foreign_keys = ON', 'busy_timeout = 5000'];

/** The open database. Statements take named parameters, and `:now` is the current time in all of them. */
export class Connection {
  private readonly statements = new Map<string, Statement<[JsonObject], JsonObject>>();

  private constructor(
    private readonly database: Database,
    readonly nowMs: () => number,
  ) {}

  static async open(filePath: string, nowMs: () => number): Promise<Connection> {
    const { default: Sqlite } = await import('better-sqlite3');
    await mkdir(dirname(filePath), { recursive: true });
    const database = new Sqlite(filePath);
    try {
      for (const setting of SETTINGS) database.pragma(setting);
      migrate(database, new Date(nowMs()).toISOString());
    } catch (error) {
      database.close();
      throw error;
    }
    return new Connection(database, nowMs);
  }

  close(): void {
    this.database.close();
  }

  /** Every commit waits for the disk, so the statements of one operation share one. */
  atomically<T>(work: () => T): T {
    return this.database.transaction(work).immediate();
  }

  /** Answers the number of rows that changed. */
  run(sql: string, values: object): number {
    return this.prepared(sql).run({ now: new Date(this.nowMs()).toISOString(), ...values }).changes;
  }

  /** The query names its columns as `Row` names its members; a null becomes an absent member. */
  all<Row>(sql: string, values: object = {}): Row[] {
    return this.prepared(sql)
      .all({ ...values })
      .map((row) => Object.fromEntries(Object.entries(row).filter(([, value]) => value !== null)) as Row);
  }

  first<Row>(sql: string, values: object): Row | undefined {
    return this.all<Row>(`${sql} LIMIT 1`, values)[0];
  }

  private prepared(sql: string) {
    const statement = this.statements.get(sql) ?? this.database.prepare<[JsonObject], JsonObject>(sql);
    this.statements.set(sql, statement);
    return statement;
  }
}
