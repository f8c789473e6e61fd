/** Keeps the most recently used values within a budget of bytes. */
export class MemoryTier<Value> {
  private readonly entries = new Map<string, Value>();
  private totalBytes = 0;

  constructor(
    private readonly budgetBytes: number,
    private readonly sizeOf: (value: Value) => number,
  ) {}

  get(key: string): Value | undefined {
    const value = this.entries.get(key);
    if (value !== undefined) this.set(key, value);
    return value;
  }

  set(key: string, value: Value): void {
    const bytes = this.sizeOf(value);
    if (bytes > this.budgetBytes) return;
    this.delete(key);
    this.entries.set(key, value);
    this.totalBytes += bytes;
    for (const oldest of this.entries.keys()) {
      if (this.totalBytes <= this.budgetBytes) break;
      this.delete(oldest);
    }
  }

  private delete(key: string): void {
    const value = this.entries.get(key);
    if (value !== undefined) this.totalBytes -= this.sizeOf(value);
    this.entries.delete(key);
  }
}

/** Whoever asks for a key while its work is pending gets the outcome of that work. */
export function singleFlight<Value>() {
  const pending = new Map<string, Promise<Value>>();
  return (key: string, work: () => Promise<Value>): Promise<Value> => {
    const flight = pending.get(key) ?? work().finally(() => pending.delete(key));
    pending.set(key, flight);
    return flight;
  };
}
