import type { GitReviewSnapshot } from '../../../contracts/git.ts';
import { TextButton } from '../../kit/kit.ts';
import type { GitActions } from './use-git-actions.ts';

/** Shown while the branch is ahead of its upstream, also beside a clean scope: that is what a commit leaves. */
export function PushButton({
  snapshot,
  actions,
  disabled,
}: {
  snapshot: GitReviewSnapshot;
  actions: GitActions;
  disabled: boolean;
}) {
  if (snapshot.upstream === undefined || snapshot.ahead === 0) return null;
  return (
    <TextButton disabled={disabled} onClick={() => actions.openDialog({ kind: 'push' })}>
      {`推送 ${snapshot.ahead}`}
    </TextButton>
  );
}
