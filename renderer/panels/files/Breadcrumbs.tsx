/*
 * Turns a folder path into a trail of buttons from the root to the current folder, with a back
 * button below the root.
 */
import { ArrowLeftIcon, CaretRightIcon } from '@phosphor-icons/react';
import { Fragment } from 'react';
import { IconButton, parentPath, TextButton } from '../../kit/kit.ts';

interface BreadcrumbsProps {
  rootName: string;
  path: string;
  onLoad: (path: string) => void;
}

export function Breadcrumbs({ rootName, path, onLoad }: BreadcrumbsProps) {
  // The root is written "." and yields no segments. For "data/raw" the buttons load ".", "data"
  // and "data/raw": each joins the segments up to its depth, and the empty join at depth 0 becomes
  // ".".
  const segments = path === '.' ? [] : path.split('/').filter(Boolean);
  return (
    <nav className="breadcrumbs" aria-label="当前位置">
      {segments.length > 0 && (
        <IconButton className="small" label="返回上一级" onClick={() => onLoad(parentPath(path))}>
          <ArrowLeftIcon />
        </IconButton>
      )}
      {[rootName, ...segments].map((name, depth) => (
        <Fragment key={depth}>
          {depth > 0 && <CaretRightIcon className="icon caret" />}
          <TextButton
            className="quiet small"
            aria-current={depth === segments.length ? 'location' : undefined}
            onClick={() => onLoad(segments.slice(0, depth).join('/') || '.')}
          >
            <span className="clip" title={name}>
              {name}
            </span>
          </TextButton>
        </Fragment>
      ))}
    </nav>
  );
}
