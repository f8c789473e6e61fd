/*
 * Shows one picture with zoom, fit and quarter turns. Once the picture loads, its natural size and
 * the rotation give the frame its shape; the frame's measured width then flows back to tell which
 * percentage "fit" amounts to. Zooming starts from that factor, so the first step out of "fit"
 * continues from what is on screen.
 */
import {
  ArrowClockwiseIcon,
  CornersOutIcon,
  MagnifyingGlassMinusIcon,
  MagnifyingGlassPlusIcon,
} from '@phosphor-icons/react';
import { type CSSProperties, useCallback, useState } from 'react';
import { clamp } from '../../../contracts/values.ts';
import type { ImagePreview } from '../../../contracts/workspace.ts';
import { formatFileSize, IconButton, type Size, TextButton } from '../../kit/kit.ts';
import { Notice } from '../pieces/pieces.ts';
import { extensionLabel } from './preview-text.ts';

/**
 * Both the step of the zoom buttons and the lowest zoom they can reach.
 */
const ZOOM_STEP = 0.25;
const MAX_ZOOM = 4;

/** The width that an element has on the page. Set `ref` on it. */
function useShownWidth() {
  const [width, setWidth] = useState(0);
  // The callback must keep its identity, or React would detach and observe the element anew on
  // each render. The returned cleanup disconnects the observer when the element leaves.
  const ref = useCallback((element: HTMLElement | null) => {
    if (!element) return undefined;
    const observer = new ResizeObserver(() => setWidth(element.offsetWidth));
    observer.observe(element);
    return () => observer.disconnect();
  }, []);
  return { width, ref };
}

/** The frame has the size of the turned picture, so that every part of it can be scrolled to. */
function frameStyle({ width, height }: Size, isSideways: boolean, zoom: number | 'fit'): CSSProperties {
  // A quarter turn swaps the sides: a 4000 × 3000 picture on its side gets a frame with the ratio
  // 3000 / 4000, which is 1500 pixels wide at zoom 0.5. Fitting takes the smallest of natural
  // width, container width and the width that the container's height allows, so it never enlarges
  // a picture.
  const [across, down] = isSideways ? [height, width] : [width, height];
  return {
    aspectRatio: `${across} / ${down}`,
    width: zoom === 'fit' ? `min(${across}px, 100cqw, 100cqh * ${across / down})` : across * zoom,
  };
}

export function ImageFilePreview({ preview }: { preview: ImagePreview }) {
  const [zoom, setZoom] = useState<number | 'fit'>('fit');
  const [rotation, setRotation] = useState(0);
  // Undefined until the picture has loaded; the frame stays without a style until then.
  const [size, setSize] = useState<Size | 'unreadable'>();
  const frame = useShownWidth();
  // True at 90 and 270 degrees, where width and height trade places.
  const isSideways = rotation % 180 !== 0;

  if (size === 'unreadable') {
    return (
      <div className="workspace-body">
        <Notice tone="danger">无法显示这张图片，文件可能已损坏。</Notice>
      </div>
    );
  }
  // A 4000 × 3000 picture in a frame 600 pixels wide is shown at 600 / 4000 = 0.15, or at 600 /
  // 3000 = 0.2 when it lies on its side. The 1 only bridges the time before the size is known.
  const fittedFactor = size ? frame.width / (isSideways ? size.height : size.width) : 1;
  const factor = zoom === 'fit' ? fittedFactor : zoom;
  const percentage = `${Math.round(factor * 100)}%`;
  // From a fitted 0.15, one step in gives 0.4. A step back out would give 0.15 and is held at
  // 0.25, where the button for zooming out is disabled.
  const zoomBy = (step: number) => setZoom(clamp(factor + step, ZOOM_STEP, MAX_ZOOM));
  return (
    <div className="image-preview">
      <div className="toolbar">
        <IconButton label="缩小图片" disabled={factor <= ZOOM_STEP} onClick={() => zoomBy(-ZOOM_STEP)}>
          <MagnifyingGlassMinusIcon />
        </IconButton>
        <TextButton className="quiet percentage" onClick={() => setZoom(1)}>
          {frame.width > 0 && percentage}
        </TextButton>
        <IconButton label="放大图片" onClick={() => zoomBy(ZOOM_STEP)}>
          <MagnifyingGlassPlusIcon />
        </IconButton>
        <hr />
        <IconButton label="适合窗口" active={zoom === 'fit'} onClick={() => setZoom('fit')}>
          <CornersOutIcon />
        </IconButton>
        <IconButton label="顺时针旋转" onClick={() => setRotation((rotation + 90) % 360)}>
          <ArrowClockwiseIcon />
        </IconButton>
      </div>
      <div className="image-stage">
        <div ref={frame.ref} data-sideways={isSideways} style={size && frameStyle(size, isSideways, zoom)}>
          <img
            src={preview.dataUrl}
            alt={preview.name}
            decoding="async"
            style={{ rotate: `${rotation}deg` }}
            onLoad={({ currentTarget }) =>
              setSize({ width: currentTarget.naturalWidth, height: currentTarget.naturalHeight })
            }
            onError={() => setSize('unreadable')}
          />
        </div>
      </div>
      <footer>
        <small>
          {extensionLabel(preview)} · {formatFileSize(preview.size)}
        </small>
        <small>
          {zoom === 'fit' ? '适合窗口' : percentage} · 旋转 {rotation}°
        </small>
      </footer>
    </div>
  );
}
