/*
 * Sums and labels the built-in packs for both the plugin panel and the server panel.
 */
import type { BuiltinMcpPack } from '../../../contracts/extensions.ts';

export function countTools(packs: BuiltinMcpPack[]): number {
  return packs.reduce((sum, { toolNames }) => sum + toolNames.length, 0);
}

export function reachLabel({ online }: BuiltinMcpPack): string {
  return online ? '联网' : '离线';
}
