/*
 * Checks the draft functions by their results and `ProviderSaves` by what reaches its store and
 * when. The save tests run on fake timers, with a store that records each input at once and
 * settles a second later, so a test can act while a save is under way. The delays are chosen
 * around the autosave pause of 450 ms.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { ProviderInput } from '../../../../contracts/settings.ts';
import {
  formatContextBudget,
  newCustomProvider,
  providerModelOptions,
  saveAndUseInput,
  toggleProviderModel,
} from './provider-draft.ts';
import { ProviderSaves } from './provider-saves.ts';

/**
 * Spread into new objects by the tests and never changed itself; the last test relies on getting
 * this very object back.
 */
const provider = { ...newCustomProvider(), model: 'a', selectedModels: ['a', 'b'], hasApiKey: true };

test('the options are the selection, then the catalog, and the default model keeps its place', () => {
  const catalog = ['c', 'b', 'a'].map((id) => ({ id, label: id.toUpperCase(), contextBudgetTokens: 8_000 }));
  // `a` and `b` keep the order of the selection although the catalog lists them the other way
  // round; `c` is new and follows.
  expect(providerModelOptions(provider, catalog)).toEqual([{ id: 'a', label: '推荐模型' }, catalog[1], catalog[0]]);
  expect([1_048_576, 1_000_000, 204_800].map(formatContextBudget)).toEqual(['1.05M', '1M', '205K']);
});

test('the default model follows the selection while there is one', () => {
  expect(toggleProviderModel(provider, 'a')).toMatchObject({ selectedModels: ['b'], model: 'b' });
  expect(toggleProviderModel({ ...provider, selectedModels: ['a'] }, 'a')).toMatchObject({
    selectedModels: [],
    model: 'a',
  });
  expect(() => saveAndUseInput({ ...provider, selectedModels: [] }, '')).toThrow('请至少选择一个');
  // The typed key is a single blank, which is trimmed away and so does not stand in for the
  // missing stored one.
  expect(() => saveAndUseInput({ ...provider, hasApiKey: false }, ' ')).toThrow('请先填写并保存');
});

describe('the saves of a provider', () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  /** Every save takes a second. */
  function slowSaves() {
    const sent: ProviderInput[] = [];
    const saves = new ProviderSaves(async (input) => {
      sent.push(input);
      await new Promise((resolve) => setTimeout(resolve, 1_000));
      // An empty name stands for a refusal, which comes only after the input has been recorded.
      if (!input.name) throw new Error('refused');
    });
    // Opening sets the baseline that later drafts are compared with; without it even an unchanged
    // draft would be sent.
    saves.open(provider);
    const rename = async (name: string, thenWaitMs: number) => {
      saves.autosaveProvider({ ...provider, name }, '');
      await vi.advanceTimersByTimeAsync(thenWaitMs);
    };
    return { saves, sent, rename };
  }

  test('go out after a pause, and only for a real change', async () => {
    const { sent, rename } = slowSaves();
    // One millisecond short of the pause, so the next rename still replaces this draft.
    await rename('甲', 449);
    await rename(provider.name, 5_000);
    expect(sent).toEqual([]);
    await rename('', 5_000);
    // The pause has just ended: the save has started but needs another second. The baseline is
    // still the original name until it is stored.
    await rename('乙', 450);
    // Taken back while that save is still on its way
    await rename(provider.name, 5_000);
    expect(sent.map(({ name }) => name)).toEqual(['', '乙', provider.name]);
  });

  test('never let an autosave follow an explicit save', async () => {
    const { saves, sent, rename } = slowSaves();
    await rename('甲', 450);
    await rename('乙', 100);
    // Drops the autosave that has waited 100 ms and queues behind the first save, which is still
    // running.
    void saves.saveNow(saveAndUseInput({ ...provider, name: '乙' }, ''));
    await vi.advanceTimersByTimeAsync(100);
    // Only 200 ms of the first save's second have passed, so the explicit one has not reached the
    // store.
    expect(sent).toHaveLength(1);
    await vi.advanceTimersByTimeAsync(5_000);
    expect(sent.map(({ name, configured }) => [name, configured])).toEqual([
      ['甲', false],
      ['乙', true],
    ]);
  });

  test('show the draft that is on its way to whoever opens the provider meanwhile', async () => {
    const { saves, rename } = slowSaves();
    await rename('甲', 0);
    saves.sendWaiting();
    expect(saves.open(provider).name).toBe('甲');
    await vi.advanceTimersByTimeAsync(5_000);
    expect(saves.open(provider)).toBe(provider);
  });
});
