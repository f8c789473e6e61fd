// What the catalog and the pack program agree on.

export const PACK_ARGUMENT = '--pack=';
export const WORKSPACE_ARGUMENT = '--workspace=';

export function isWorkspaceBound(packId: string | undefined): boolean {
  return packId === 'workspace' || packId === 'git';
}

export function argumentValue(args: readonly string[], prefix: string): string | undefined {
  return args.find((arg) => arg.startsWith(prefix))?.slice(prefix.length);
}
