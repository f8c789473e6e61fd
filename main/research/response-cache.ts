/** Keeps copies of recent answers in memory. When it is full, the key that came first goes first. */
export class ResponseCache<Response> {
  private readonly entries = new Map<string, { at: number; response: Response }>();

  constructor(
    private readonly maxEntries: number,
    private readonly lifetimeMs: number,
  ) {}

  get(key: string): Response | undefined {
    const entry = this.entries.get(key);
    return entry && Date.now() - entry.at < this.lifetimeMs ? structuredClone(entry.response) : undefined;
  }

  set(key: string, response: Response): void {
    this.entries.set(key, { at: Date.now(), response: structuredClone(response) });
    for (const oldest of this.entries.keys()) {
      if (this.entries.size <= this.maxEntries) return;
      this.entries.delete(oldest);
    }
  }
}
