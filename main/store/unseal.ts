import type { SecretStore } from '../base/secret-store.ts';

/** What was sealed on another machine or by another user counts as absent. */
export function unseal(secrets: SecretStore, sealed: string | undefined): string | undefined {
  if (!sealed || !secrets.available()) return undefined;
  try {
    return secrets.open(sealed);
  } catch {
    return undefined;
  }
}
