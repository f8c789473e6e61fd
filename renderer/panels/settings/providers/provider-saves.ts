import type { ProviderInput, PublicProvider } from '../../../../contracts/settings.ts';
import { autosaveInput } from './provider-draft.ts';

const AUTOSAVE_DELAY_MS = 450;

/** Whether a provider is in use is no edit of the draft, and so no reason to save it. */
function signatureOf({
  configured: _inUse,
  activate: _active,
  clearApiKey: _cleared,
  ...edits
}: ProviderInput): string {
  return JSON.stringify(edits);
}

/** The saves of the provider form. They run one after another, so an earlier one never overtakes a later one. */
export class ProviderSaves {
  private readonly store: (input: ProviderInput) => Promise<void>;
  /** By provider, the signature last saved or first seen. */
  private readonly autosaveBaselines = new Map<string | undefined, string>();
  /** Drafts that the settings do not show yet. */
  private readonly unsaved = new Map<string, PublicProvider>();
  private lastSave: Promise<unknown> = Promise.resolve();
  private waiting?: { draft: PublicProvider; typedKey: string; timer: ReturnType<typeof setTimeout> };

  constructor(store: (input: ProviderInput) => Promise<void>) {
    this.store = store;
  }

  /** What the form starts from when a provider is opened. Opening never saves. */
  open(provider: PublicProvider): PublicProvider {
    if (!this.autosaveBaselines.has(provider.id)) {
      this.autosaveBaselines.set(provider.id, signatureOf(autosaveInput(provider, '')));
    }
    return this.unsaved.get(provider.id) ?? provider;
  }

  /** Saves the draft once the user has paused. */
  autosaveProvider(draft: PublicProvider, typedKey: string): void {
    clearTimeout(this.waiting?.timer);
    this.unsaved.set(draft.id, draft);
    this.waiting = { draft, typedKey, timer: setTimeout(() => this.sendWaiting(), AUTOSAVE_DELAY_MS) };
  }

  sendWaiting(): void {
    const waiting = this.takeWaiting();
    if (!waiting) return;
    const { draft, typedKey } = waiting;
    const input = autosaveInput(draft, typedKey);
    void this.inTurn(async () => {
      if (signatureOf(input) !== this.autosaveBaselines.get(draft.id)) await this.send(input);
    })
      .catch(() => {
        // A half-typed draft may well be refused; the next change tries again.
      })
      .finally(() => this.unsaved.get(draft.id) === draft && this.unsaved.delete(draft.id));
  }

  /** An explicit save. It says all that a waiting autosave would have said, so that one is dropped. */
  saveNow(input: ProviderInput): Promise<void> {
    const dropped = this.takeWaiting();
    if (dropped) this.unsaved.delete(dropped.draft.id);
    return this.inTurn(() => this.send(input));
  }

  private takeWaiting() {
    const { waiting } = this;
    clearTimeout(waiting?.timer);
    this.waiting = undefined;
    return waiting;
  }

  private inTurn(save: () => Promise<void>): Promise<void> {
    const saved = this.lastSave.then(save, save);
    this.lastSave = saved;
    return saved;
  }

  private async send(input: ProviderInput): Promise<void> {
    await this.store(input);
    this.autosaveBaselines.set(input.id, signatureOf(input));
  }
}
