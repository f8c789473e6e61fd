import { useMemo } from 'react';
import type { ResearchRecord } from '../../../contracts/research.ts';
import { useShell } from '../../shell/shell-context.ts';
import { useLoaded } from '../pieces/pieces.ts';
import type { ResearchRequests } from './research-requests.ts';

const NONE: ResearchRecord[] = [];

export function useSavedRecords(requests: ResearchRequests) {
  const shell = useShell();
  // A library that can't be listed shows as empty; the next change answers with all of it.
  const { value: records = NONE, replace } = useLoaded('library', () => requests.listResearchLibrary(), '');
  // The library gives a record another id when it merges it with a duplicate, so the DOI counts too.
  const savedIds = useMemo(
    () => new Map(records.flatMap(({ id, doi }) => [[id, id] as const, [doi ?? id, id] as const])),
    [records],
  );
  const savedIdOf = ({ id, doi = id }: ResearchRecord) => savedIds.get(id) ?? savedIds.get(doi);

  const toggleSavedRecord = (record: ResearchRecord) =>
    void shell.attempt('更新依据库失败', async () => {
      const savedId = savedIdOf(record);
      replace(await (savedId ? requests.removeResearchRecord(savedId) : requests.saveResearchRecord(record)));
      shell.showToast(savedId ? '已从依据库移除' : '已保存到依据库');
    });
  return { records, isSavedRecord: (record: ResearchRecord) => savedIdOf(record) !== undefined, toggleSavedRecord };
}
