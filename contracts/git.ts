export type GitReviewScope = 'unstaged' | 'staged' | 'branch' | 'commit';
