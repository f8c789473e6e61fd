// `AppShell` gives every icon of the set the class "icon"; a `className` of one's own has to repeat it.

import {
  CheckIcon,
  CircleNotchIcon,
  FeatherIcon,
  FileIcon,
  FileTextIcon,
  HourglassMediumIcon,
  type Icon,
  ImageIcon,
  TableIcon,
  XIcon,
} from '@phosphor-icons/react';
import type { ReactElement } from 'react';
import type { ActivityStatus } from '../../contracts/task.ts';
import { classNames } from './class-names.ts';

export function Spinner({ className }: { className?: string }) {
  // A caller's class is added to these two and does not replace them.
  return <CircleNotchIcon className={classNames('icon spinner', className)} />;
}

export function AssistantMark() {
  return <FeatherIcon weight="fill" />;
}

const fileKindIcons: Record<string, Icon> = {
  document: FileTextIcon,
  spreadsheet: TableIcon,
  data: TableIcon,
  image: ImageIcon,
  raster: ImageIcon,
  vector: ImageIcon,
};

export function FileKindIcon({ kind }: { kind: string | undefined }) {
  // A missing kind becomes the empty string, which is no key of the table, so it ends at the plain
  // file icon just as an unknown kind does.
  const KindIcon = fileKindIcons[kind ?? ''] ?? FileIcon;
  return <KindIcon className="icon file" weight="duotone" />;
}

/**
 * The elements are made once, when the module loads, and shared by all rows that show them, which
 * is fine because React elements are immutable. The `Record` type makes a new status a compile
 * error until it has an icon here.
 */
const activityStatusIcons: Record<ActivityStatus, ReactElement> = {
  running: <Spinner />,
  failed: <XIcon className="icon danger" />,
  waiting: <HourglassMediumIcon />,
  completed: <CheckIcon />,
};

export function activityStatusIcon(status: ActivityStatus): ReactElement {
  return activityStatusIcons[status];
}
