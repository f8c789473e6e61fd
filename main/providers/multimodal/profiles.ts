/*
 * Holds the limits on count, bytes and rendering for each visual quality, and picks the set that
 * belongs to a quality name, with the balanced one as the fallback.
 */
import { LOCAL_VISION_QUALITIES, type LocalVisionSettings } from '../../../contracts/settings.ts';
import { oneOf } from '../../../contracts/values.ts';
import { MIB } from '../../base/file-status.ts';
import type { ImageDetail } from '../families/family.ts';

export interface MultimodalProfile {
  /** Counted over all attachments of the turn, visual or not. */
  maxVisualAttachments: number;
  maxImageBytes: number;
  /** Also the largest file of any kind that is loaded at all. */
  maxPdfBytes: number;
  /**
   * Larger than maxPdfBytes in each profile, but not by much: under "fast", a PDF of 14 MiB leaves
   * 2 MiB for everything else.
   */
  maxTotalBytes: number;
  maxRenderedPdfPages: number;
  /**
   * Holds next to the pixel sum, and either can be the tighter one: six balanced pages share 20
   * million pixels, about 3.3 million each, while 2,200 by 2,200 would be 4.84 million.
   */
  maxRenderDimension: number;
  /** Summed over the rendered pages of one PDF. */
  maxRenderPixels: number;
  imageDetail: ImageDetail;
}

/**
 * Keyed by the quality type, so a quality added to the settings does not compile until it has a
 * profile here.
 */
const MULTIMODAL_PROFILES: Record<LocalVisionSettings['quality'], MultimodalProfile> = {
  fast: {
    maxVisualAttachments: 4,
    maxImageBytes: 5 * MIB,
    maxPdfBytes: 14 * MIB,
    maxTotalBytes: 16 * MIB,
    maxRenderedPdfPages: 3,
    maxRenderDimension: 1_400,
    maxRenderPixels: 8_000_000,
    imageDetail: 'low',
  },
  balanced: {
    maxVisualAttachments: 8,
    maxImageBytes: 7 * MIB,
    maxPdfBytes: 18 * MIB,
    maxTotalBytes: 24 * MIB,
    maxRenderedPdfPages: 6,
    maxRenderDimension: 2_200,
    maxRenderPixels: 20_000_000,
    imageDetail: 'high',
  },
  precise: {
    maxVisualAttachments: 10,
    maxImageBytes: 12 * MIB,
    maxPdfBytes: 32 * MIB,
    maxTotalBytes: 48 * MIB,
    maxRenderedPdfPages: 10,
    maxRenderDimension: 2_800,
    maxRenderPixels: 36_000_000,
    imageDetail: 'high',
  },
};

/**
 * Takes any string, so callers can pass a stored or typed quality without checking it first.
 */
export function multimodalProfile(quality: string): MultimodalProfile {
  return MULTIMODAL_PROFILES[oneOf(LOCAL_VISION_QUALITIES, quality, 'balanced')];
}
