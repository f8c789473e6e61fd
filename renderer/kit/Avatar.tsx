/**
 * Shows the user's picture, else the initials, and Q when both are absent or empty.
 */
export interface UserPicture {
  avatarDataUrl?: string;
  initials: string;
}

export function Avatar({ identity }: { identity: UserPicture | undefined }) {
  return (
    <span className="avatar">
      {identity?.avatarDataUrl ? <img src={identity.avatarDataUrl} alt="" /> : identity?.initials || 'Q'}
    </span>
  );
}
