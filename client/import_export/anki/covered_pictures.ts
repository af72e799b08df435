import type { OcclusionBlock, RichText } from "#client/records/rich_text.ts";
import { RichTextElementKind } from "#client/records/rich_text.ts";
import { clozeIdOf } from "./field_text.ts";

const covers = /\{\{c(\d+)::image-occlusion:(\w+):(.*?)\}\}/gs;

export interface CoveredPicture {
  lines: RichText[][];
  hidesOthers: boolean;
}

/** The same for a note whose covers were drawn beside its pictures, or over them. */
export function picturesWithCovers(
  lines: readonly RichText[][],
  coversOf: (address: string) => readonly OcclusionBlock[] | undefined,
): RichText[][] {
  const withCovers = (item: RichText[number]) => {
    const blocks = isImage(item) && coversOf(item.url);
    return blocks ? ({ ...item, blocks } as RichText[number]) : item;
  };
  return lines.map((field) => field.map((line) => line.map(withCovers)));
}

/**
 * A note of a picture with covered parts has the picture in one field, and in another one the covers, written as clozes. Here
 * both are one image, in the place of the covers. Nothing for other notes.
 */
export function coveredPicture(fields: readonly string[], lines: readonly RichText[][]): CoveredPicture | undefined {
  const coverField = fields.findIndex((field) => field.search(covers) >= 0);
  const pictureField = lines.findIndex((field) => field.flat().some(isImage));
  if (coverField < 0 || pictureField < 0) return undefined;
  const image = lines[pictureField]!.flat().find(isImage)!;
  const blocks = [...fields[coverField]!.matchAll(covers)].flatMap(([, number, shape, places]) => {
    const place = placeOf(shape!, Object.fromEntries(places!.split(":").map((part) => part.split("="))));
    // Number 0 is for words and shapes that cover nothing.
    return number !== "0" && place ? [{ cId: clozeIdOf(number!), ...place }] : [];
  });
  return {
    lines: lines.map((field, i) => {
      if (i === coverField) return [[{ ...image, blocks }]];
      // Words may stand beside it.
      return field.map((line) => line.filter((item) => item !== image)).filter((line) => line.length > 0);
    }),
    hidesOthers: /:oi=1\b/.test(fields[coverField]!),
  };
}

/** Notes of an older kind have one card each, and beside the picture a drawing of its covers for the question. */
export interface CoverDrawing {
  /** Of its file. Nothing where the covers lie over the pictures. */
  name?: string;
  /** Of the note, with drawings in them that are no pictures for people. */
  fields: readonly number[];
  hidesOthers: boolean;
  overPictures?: CoversOverPictures;
}

export interface CoversOverPictures {
  /** The question without them. */
  question: string;
  /** By the name of the picture's file. */
  blocks: ReadonlyMap<string, readonly OcclusionBlock[]>;
}

const drawingOfCovers = /<img\b[^>]*?\ssrc\s*=\s*["']?([^"'>]*?-(ao|oa)-(?:\d+-[QA]|O)\.svg)/i;

export function coverDrawingOf(fields: readonly string[]): CoverDrawing | undefined {
  const found = fields.map((field) => drawingOfCovers.exec(field));
  const question = found.find((drawing) => drawing && /-Q\.svg$/i.test(drawing[1]!));
  if (!question) return coversOverPictures(fields);
  const places = found.flatMap((drawing, i) => (drawing ? [i] : []));
  return { name: question[1]!, fields: places, hidesOthers: question[2]!.toLowerCase() === "ao" };
}

const drawing = "<svg(?:(?!</svg>).)*</svg>";
/** As our own packages draw them (`card_faces.ts`): a box, perhaps with a tape and a word in it. */
const box = `<span style="position:absolute;left:[^"]*">(?:${drawing})?(?:<span[^>]*>[^<]*</span>)?</span>`;
const boxes = new RegExp(box, "gs");
const imageBelowBoxes = new RegExp(`(<img src="([^"]+)"[^>]*>)(?:${drawing})?((?:${box})+)`, "gs");
const ASKED_COLOR = "#ff8e8e";

/** Each card is a note of its own there, and its answer shows the same once more. */
function coversOverPictures([front = "", back = ""]: readonly string[]): CoverDrawing | undefined {
  const blocks = new Map<string, OcclusionBlock[]>();
  let [hasAsked, others] = [false, 0];
  const blockOf = ([drawn]: RegExpExecArray): OcclusionBlock => {
    const numbers = drawn.match(/-?[\d.]+(?:e-?\d+)?(?=%|rad)/g)!.map(Number);
    const [x, y, width, height] = numbers.map((percent) => percent / 100) as [number, number, number, number];
    const rotation = numbers[4];
    const isAsked = drawn.includes(ASKED_COLOR);
    hasAsked ||= isAsked;
    return { cId: clozeIdOf(isAsked ? 1 : ++others + 1), x, y, width, height, ...(rotation && { rotation }) };
  };
  const question = front.replace(imageBelowBoxes, (_, image: string, name: string, drawn: string) => {
    blocks.set(name, [...drawn.matchAll(boxes)].map(blockOf));
    return image;
  });
  if (!hasAsked) return undefined;
  const wordsOf = (html: string) => html.replace(boxes, "").replace(/<[^>]*>/g, "");
  const addsWords = !wordsOf(front).includes(wordsOf(back));
  return { fields: addsWords ? [] : [1], hidesOthers: others > 0, overPictures: { question, blocks } };
}

/** The asked one has the number 1. */
export function coversInDrawing(svg: string): OcclusionBlock[] {
  const attributesOf = (tag: string) =>
    Object.fromEntries([...tag.matchAll(/([\w-]+)\s*=\s*"([^"]*)"/g)].map(([, name, value]) => [name!, value!]));
  const size = attributesOf(/<svg\b[^>]*>/i.exec(svg)?.[0] ?? "");
  const [wide, high] = [Number.parseFloat(size.width!), Number.parseFloat(size.height!)];
  if (!(wide > 0 && high > 0)) return [];
  const shapes = [...svg.matchAll(/<(rect|ellipse|polygon)\b[^>]*>/gi)].flatMap(([tag, shape]) => {
    const attributes = attributesOf(tag);
    const box = boxOfShape(shape!.toLowerCase(), attributes);
    if (![box.x, box.y, box.width, box.height].every(Number.isFinite)) return [];
    const turn = Number(/rotate\(\s*(-?[\d.]+)/.exec(attributes.transform ?? "")?.[1] ?? 0);
    const block = { x: box.x / wide, y: box.y / high, width: box.width / wide, height: box.height / high };
    return [
      {
        isAsked: /\bqshape\b/.test(attributes.class ?? ""),
        ...block,
        ...(turn && { rotation: (turn * Math.PI) / 180 }),
      },
    ];
  });
  const asked = Math.max(
    0,
    shapes.findIndex(({ isAsked }) => isAsked),
  );
  return shapes.map(({ isAsked, ...block }, i) => ({
    cId: clozeIdOf(i === asked ? 1 : i < asked ? i + 2 : i + 1),
    ...block,
  }));
}

function boxOfShape(shape: string, attributes: Record<string, string>) {
  const [x, y, width, height, cx, cy, rx, ry] = ["x", "y", "width", "height", "cx", "cy", "rx", "ry"].map((name) =>
    Number.parseFloat(attributes[name] ?? ""),
  ) as [number, number, number, number, number, number, number, number];
  if (shape === "rect") return { x: x || 0, y: y || 0, width, height };
  if (shape === "ellipse") return { x: cx - rx, y: cy - ry, width: 2 * rx, height: 2 * ry };
  const numbers = (attributes.points ?? "").match(/-?[\d.]+/g)?.map(Number) ?? [];
  const [xs, ys] = [0, 1].map((axis) => numbers.filter((_, i) => i % 2 === axis)) as [number[], number[]];
  const [left, top] = [Math.min(...xs), Math.min(...ys)];
  return { x: left, y: top, width: Math.max(...xs) - left, height: Math.max(...ys) - top };
}

const isImage = (item: RichText[number]) => typeof item === "object" && item.i === RichTextElementKind.IMAGE;

/** In parts of the picture's size. What is round or has corners becomes the box around it. */
function placeOf(
  shape: string,
  { left, top, width, height, rx, ry, points }: Record<string, string | undefined>,
): Omit<OcclusionBlock, "cId"> | undefined {
  const corner = { x: Number(left), y: Number(top) };
  if (shape === "rect") return { ...corner, width: Number(width), height: Number(height) };
  if (shape === "ellipse") return { ...corner, width: 2 * Number(rx), height: 2 * Number(ry) };
  if (shape !== "polygon" || !points) return undefined;
  const [xs, ys] = [0, 1].map((axis) => points.split(" ").map((point) => Number(point.split(",")[axis])));
  return { ...corner, width: Math.max(...xs!) - Math.min(...xs!), height: Math.max(...ys!) - Math.min(...ys!) };
}
