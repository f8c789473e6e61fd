/*
 * Pins down the numbers behind provider choice: the context estimate for a turn and the scores
 * that order the providers. The expected values follow from the router's constants, so changing a
 * weight or reserve there means changing them here.
 */
import { expect, test } from 'vitest';
import type { ProviderConfig } from '../../contracts/settings.ts';
import {
  deriveTaskModelRequirements,
  hasVisionCapableAlternative,
  rankProviderCandidates,
  taskModelRequirementLabel,
} from './model-router.ts';
import { serviceFor } from './test-calls.ts';

function needs(prompt: string, ...names: string[]) {
  const attachments = names.map((name) => ({ name, path: name, kind: 'other' as const }));
  return deriveTaskModelRequirements({ prompt, history: [], attachments, researchRequired: false });
}

// `你好` counts 2 tokens: 2 × 1.35 + 12,000 is 12,002.7, rounded up to 13,000. An attachment raises
// the reserve to 24,000, hence 25,000. The last row needs 2,037,000 and is held at the upper
// bound.
test.each([
  [needs('你好'), '纯文本输入 · 标准工具强度 · 估算最低上下文 13,000 tokens'],
  [needs('总结', 'a.pdf'), '视觉可选 · 高工具强度 · 估算最低上下文 25,000 tokens'],
  [needs('看图表', 'a.pdf'), '视觉必需 · 高工具强度 · 估算最低上下文 25,000 tokens'],
  [needs('你好', 'a.PNG'), '视觉必需 · 高工具强度 · 估算最低上下文 25,000 tokens'],
  [needs('土'.repeat(1_500_000)), '纯文本输入 · 标准工具强度 · 估算最低上下文 2,000,000 tokens'],
])('requirements %#', (requirements, label) => {
  expect(taskModelRequirementLabel(requirements)).toBe(label);
});

test('the chosen provider stays first and the backups follow by score', async () => {
  const service = await serviceFor();
  const providers: Partial<ProviderConfig>[] = [
    { id: 'small', contextBudgetTokens: 8_000 },
    { id: 'text', toolTransport: 'text' },
    { id: 'chosen', visionTransport: 'none' },
    { id: 'large', visionTransport: 'native', contextBudgetTokens: 1_000_000 },
  ];
  const candidates = providers.map((fields) => ({ provider: service.provider('direct', fields), apiKey: '' }));
  const routed = rankProviderCandidates(candidates, 'chosen', needs('你好', 'a.png'));
  // `large` has 40 times the needed budget and gets the capped bonus, -12. `small` gets 18 for
  // unproven vision plus 503 for lacking 17,000 tokens, three started steps of 8,000.
  expect(routed.map(({ candidate, score, compatible }) => [candidate.provider.id, score, compatible])).toEqual([
    ['chosen', 993, false],
    ['large', -12, true],
    ['text', 18, true],
    ['small', 521, false],
  ]);
  expect(routed[3]?.reasons).toEqual([
    '视觉能力待运行时探测',
    '上下文预算不足 25,000 tokens',
    '工具支持原生/宿主双路径',
  ]);
  // Only providers after the index count, so the last one has no alternative.
  expect([0, 3].map((index) => hasVisionCapableAlternative(routed, index))).toEqual([true, false]);
});
