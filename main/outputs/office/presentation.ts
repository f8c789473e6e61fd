/*
 * Turns the input for a deck into a PowerPoint package and reports which slides had to leave
 * points out. Each slide record is drawn to markup by its place in the deck, then the presentation
 * part goes to the packer with the fixed master parts and one part per slide. Part names, slide
 * ids and relationship ids all derive from the slide's index, so the order of the slides must stay
 * the same throughout.
 */
import { type OutputInput, requireExtension, requireRecords, textField } from '../fields.ts';
import { element } from '../markup.ts';
import { cleanText } from './clean-text.ts';
import { OFFICE_TYPES, type PackagePart, packOfficeFile, relationship } from './office-package.ts';
import { drawSlide } from './slide.ts';
import { LAYOUT_RELATIONSHIP, MASTER_PARTS } from './slide-master.ts';
import { PPTX_NS } from './slide-shapes.ts';

const MAX_SLIDES = 80;
/**
 * The format reserves lower values: a slide id must be at least 256.
 */
const FIRST_SLIDE_ID = 256;

export interface BuiltPresentation {
  file: Buffer;
  slides: number;
  /** The numbers of the slides that had points for which there was no place. */
  notShown: number[];
}

function presentationPart(slideCount: number): PackagePart {
  const indexes = Array.from({ length: slideCount }, (_, index) => index);
  // The master holds rId1, so the slide at index 0 gets id 256 and rId2, and the one at index 4
  // gets 260 and rId6. This must match the order of `relationships` below, master first.
  const ids = indexes.map((index) => element('p:sldId', { id: FIRST_SLIDE_ID + index, 'r:id': `rId${index + 2}` }));
  return {
    name: 'ppt/presentation.xml',
    contentType: `${OFFICE_TYPES}.presentationml.presentation.main+xml`,
    markup: element(
      'p:presentation',
      PPTX_NS,
      '<p:sldMasterIdLst><p:sldMasterId id="2147483648" r:id="rId1"/></p:sldMasterIdLst>',
      element('p:sldIdLst', {}, ids),
      '<p:sldSz cx="12192000" cy="6858000" type="screen16x9"/><p:notesSz cx="6858000" cy="9144000"/>',
      '<p:defaultTextStyle><a:defPPr><a:defRPr lang="zh-CN"/></a:defPPr></p:defaultTextStyle>',
    ),
    relationships: [
      relationship('slideMaster', 'slideMasters/slideMaster1.xml'),
      ...indexes.map((index) => relationship('slide', `slides/slide${index + 1}.xml`)),
    ],
  };
}

function slidePart({ markup }: { markup: string }, index: number): PackagePart {
  return {
    name: `ppt/slides/slide${index + 1}.xml`,
    contentType: `${OFFICE_TYPES}.presentationml.slide+xml`,
    markup,
    relationships: [LAYOUT_RELATIONSHIP],
  };
}

export async function buildPresentation(input: OutputInput): Promise<BuiltPresentation> {
  requireExtension(input.path, '.pptx');
  const title = cleanText(input.title, 300);
  const slides = requireRecords(input, 'slides', MAX_SLIDES, 'PPTX 需包含 1–80 页幻灯片。')
    .map((slide) => ({ ...slide, title: cleanText(slide.title, 300) }))
    .map((slide, index) => drawSlide(slide, index, input));
  const file = await packOfficeFile(presentationPart(slides.length), [...MASTER_PARTS, ...slides.map(slidePart)], {
    title,
    creator: textField(input, 'author') || 'Quillfen',
    details: ['<PresentationFormat>Widescreen</PresentationFormat>', `<Slides>${slides.length}</Slides>`],
  });
  // Numbers count from 1: if the second and fifth slides leave points out, this gives [2, 5].
  const notShown = slides.flatMap(({ leavesPointsOut }, index) => (leavesPointsOut ? [index + 1] : []));
  return { file, slides: slides.length, notShown };
}
