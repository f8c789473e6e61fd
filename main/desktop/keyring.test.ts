/*
 * Seals and opens texts through stores that get their keyring entry from the test, so the system's
 * keyring is never touched.
 */
import { expect, test, vi } from 'vitest';
import { type KeyringEntry, openSecretStore } from './keyring.ts';

/**
 * Each call has its own `kept`. Passing one entry to two openings therefore stands for two starts
 * on one machine, and a fresh entry for another key.
 */
function keyring(): KeyringEntry {
  let kept: string | undefined;
  return { getPassword: async () => kept, setPassword: async (password) => void (kept = password) };
}

test('a text sealed in one start opens in the next, and with no other key', async () => {
  const entry = keyring();
  const sealed = (await openSecretStore(async () => entry)).seal('sk-密钥');
  expect((await openSecretStore(async () => entry)).open(sealed)).toBe('sk-密钥');
  const stranger = await openSecretStore(async () => keyring());
  expect(() => stranger.open(sealed)).toThrow();
});

test('a failing keyring makes the store unavailable and gets no new key', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const setPassword = vi.fn();
  const secrets = await openSecretStore(async () => ({
    getPassword: () => Promise.reject(new Error('locked')),
    setPassword,
  }));
  expect(secrets.available()).toBe(false);
  expect(() => secrets.seal('sk')).toThrow();
  // A rejected read must not be taken for an empty entry, since writing a key there would replace
  // the one that older texts need.
  expect(setPassword).not.toHaveBeenCalled();
});
