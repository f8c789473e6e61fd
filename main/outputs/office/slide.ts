/*
 * Draws one slide of a deck from its loose record and tells whether some of its points found no
 * place. The slide's index and fields choose the body: title slide, two columns or one list. Each
 * body returns its shapes with the number of points shown, and `drawSlide` adds accent, title and
 * foot, then compares that number with the points given. Empty optional texts become empty lists
 * on the way, so their boxes drop out.
 */
import { asList, type JsonObject } from '../../../contracts/values.ts';
import { isAbsent, listField, textField } from '../fields.ts';
import { element } from '../markup.ts';
import { cleanOptionalText, cleanText } from './clean-text.ts';
import { MASTER_COLOURS, PPTX_NS, pptxRect, pptxTextBox, type Shape, shapeTree, solidFill } from './slide-shapes.ts';

const MAX_POINTS = 18;
const MAX_COLUMN_POINTS = 12;

const TITLE = { bold: true, color: '1F3424' };
const POINT = { bullet: true, color: '243029' };

interface SlideBody {
  shapes: Shape[];
  shownPoints: number;
}

const lineOf = (text: string) => (text ? [text] : []);

/**
 * Cuts the list before cleaning, so points beyond `count` are never looked at. Callers take the
 * number of points shown from the result's length.
 */
function cleanPoints(points: unknown[], count: number, maxLength: number): string[] {
  return points.slice(0, count).map((point) => cleanText(point, maxLength));
}

function titleSlideBody(slide: JsonObject, deck: JsonObject): SlideBody {
  // A function, so that author and affiliation are read only when the slide has no subtitle. With
  // one of them missing, the other stands without the dot.
  const byline = () => [textField(deck, 'author'), textField(deck, 'affiliation')].filter(Boolean).join(' · ');
  const subtitle = cleanPoints(lineOf(textField(slide, 'subtitle').trim() || byline()), 1, 600);
  const shapes = [
    ...pptxTextBox('Subtitle', subtitle, { size: 17, color: '5A6A5C' }, [0.75, 2.85, 10.9, 0.7]),
    pptxRect('Title underline', '92B69A', [0.75, 2.62, 2.2, 0.05]),
  ];
  // No points are drawn here, so a title slide with bullets or column points is reported as
  // leaving points out.
  return { shapes, shownPoints: 0 };
}

const COLUMNS = [
  { name: 'Left', titleField: 'leftTitle', pointsField: 'leftBullets', headingX: 0.75, contentX: 0.82 },
  { name: 'Right', titleField: 'rightTitle', pointsField: 'rightBullets', headingX: 6.85, contentX: 6.92 },
];

function twoColumnBody(slide: JsonObject): SlideBody {
  const body: SlideBody = { shapes: [], shownPoints: 0 };
  for (const { name, titleField, pointsField, headingX, contentX } of COLUMNS) {
    const heading = cleanPoints(lineOf(textField(slide, titleField)), 1, 180);
    const points = cleanPoints(listField(slide, pointsField), MAX_COLUMN_POINTS, 800);
    body.shownPoints += points.length;
    body.shapes.push(
      ...pptxTextBox(`${name} heading`, heading, { size: 16, bold: true, color: '315E3A' }, [headingX, 1.4, 5.6, 0.5]),
      ...pptxTextBox(`${name} content`, points, { ...POINT, size: 15 }, [contentX, 2, 5.45, 4.5]),
    );
  }
  body.shapes.push(pptxRect('Divider', 'DDE6DE', [6.56, 1.5, 0.02, 4.9]));
  return body;
}

function singleColumnBody(slide: JsonObject): SlideBody {
  // The subtitle stands in as a single point only where `bullets` is absent. It then counts as
  // shown though not as given, which can't trigger the report, as 0 > 1 is false.
  const given = isAbsent(slide.bullets) ? lineOf(textField(slide, 'subtitle')) : listField(slide, 'bullets');
  const points = cleanPoints(given, MAX_POINTS, 1000);
  const shapes = pptxTextBox('Content', points, { ...POINT, size: 17 }, [0.9, 1.55, 11.4, 4.95]);
  return { shapes, shownPoints: points.length };
}

function slideBody(slide: JsonObject, index: number, deck: JsonObject): SlideBody {
  if (index === 0) return titleSlideBody(slide, deck);
  // Points in one column are enough, headings alone are not. `bullets` beside column points are
  // not drawn: with 3 left points and 2 bullets, 5 are given and 3 shown, so the slide is
  // reported.
  const hasColumns = COLUMNS.some(({ pointsField }) => listField(slide, pointsField).length > 0);
  return hasColumns ? twoColumnBody(slide) : singleColumnBody(slide);
}

function titleBox(title: string, index: number): Shape[] {
  return index === 0
    ? pptxTextBox('Title', [title], { ...TITLE, size: 32 }, [0.72, 1.52, 11.8, 1.1])
    : pptxTextBox('Title', [title], { ...TITLE, size: 24 }, [0.72, 0.55, 11.8, 0.7]);
}

function footBoxes(slide: JsonObject, index: number): Shape[] {
  const source = lineOf(cleanOptionalText(slide, 'sourceNote', 1000)).map((note) => `来源：${note}`);
  const number = String(index + 1).padStart(2, '0');
  return [
    ...pptxTextBox('Source', source, { size: 8.5, color: '778078' }, [0.75, 6.95, 11.1, 0.25]),
    ...pptxTextBox('Slide number', [number], { size: 9, color: '6F786F' }, [12.1, 6.95, 0.45, 0.25]),
  ];
}

/** The first slide is the title slide, whatever else it holds. */
export function drawSlide(slide: JsonObject & { title: string }, index: number, deck: JsonObject) {
  const body = slideBody(slide, index, deck);
  const shapes = [
    pptxRect('Accent', '1F4D2B', [0, 0, 0.18, 7.5]),
    ...titleBox(slide.title, index),
    ...body.shapes,
    ...footBoxes(slide, index),
  ];
  const background = `<p:bg><p:bgPr>${solidFill('F8FAF7')}<a:effectLst/></p:bgPr></p:bg>`;
  // Counted from the raw fields, before the cut: 14 left and 5 right points make 19, of which 12 +
  // 5 = 17 are shown.
  const givenPoints = [slide.bullets, slide.leftBullets, slide.rightBullets].flatMap(asList).length;
  return {
    markup: element('p:sld', PPTX_NS, element('p:cSld', {}, background, shapeTree(shapes)), MASTER_COLOURS),
    leavesPointsOut: givenPoints > body.shownPoints,
  };
}
