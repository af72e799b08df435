import { BlobReader, BlobWriter, TextReader, ZipWriter } from "@zip.js/zip.js/lib/zip-core-native.js";
import { LOCAL_FILE_PLACEHOLDER, readStoredFile } from "#client/model/files/stored_files.ts";

/** Stands around the title of a picture, and behind its name and how wide it may be, until it is put there. XML allows the sign, and hardly a text has it. */
export const PICTURE_SIGN = "\uE0D0";

const XML = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n';
const OFFICE = "http://schemas.openxmlformats.org";
const RELATIONSHIPS = `${OFFICE}/officeDocument/2006/relationships`;
const WORDS = `xmlns:w="${OFFICE}/wordprocessingml/2006/main"`;
const PARTS = "application/vnd.openxmlformats-officedocument.wordprocessingml";

/** The format measures pictures in these. */
const UNITS_PER_PIXEL = 9525;
/** Sharp on paper, also across a whole page. */
const WIDEST_PIXELS = 1800;
const PHOTO = "image/jpeg";
/** What fits between the margins of a page. */
const HIGHEST_PIXELS = 850;
/** Of handwritten pages below each other. As one picture, they would be too small to be read. */
const LONGEST_SHAPE = 1.5;
/** A longer canvas stays empty. */
const MOST_PIXELS_A_SIDE = 16_384;

export interface DocxPicture {
  content: Blob;
  width: number;
  height: number;
}

/** The file around a text of `docxFormatter`. A picture may come in several parts. One that nobody can read has none, and is left out. */
export async function packDocx(
  body: string,
  readPicture: (name: string) => Promise<readonly DocxPicture[]>,
): Promise<Uint8Array<ArrayBuffer>> {
  const writer = new ZipWriter(new BlobWriter(), { useWebWorkers: false });
  const add = (name: string, text: string) => writer.add(name, new TextReader(XML + text));
  const found = new Map<string, { picture: DocxPicture; id: string }[]>();
  const links = [link("styles", "styles", "styles.xml"), link("numbering", "numbering", "numbering.xml")];
  for (const [, , name] of body.matchAll(pictures)) {
    if (found.has(name!)) continue;
    const number = found.size + 1;
    const parts = (await readPicture(name!)).map((picture, i) => ({ picture, id: `picture${number}_${i + 1}` }));
    found.set(name!, parts);
    for (const { picture, id } of parts) {
      const file = `media/${id}.${picture.content.type === PHOTO ? "jpeg" : "png"}`;
      await writer.add(`word/${file}`, new BlobReader(picture.content));
      links.push(link(id, "image", file));
    }
  }
  let drawings = 0;
  const text = body.replace(pictures, (_, title: string, name: string, room: string) =>
    found
      .get(name)!
      .map(({ picture, id }) => drawing(picture, id, ++drawings, Number(room), title))
      .join(""),
  );
  await add("[Content_Types].xml", contentTypes);
  await add("_rels/.rels", relationships([link("document", "officeDocument", "word/document.xml")]));
  await add("word/_rels/document.xml.rels", relationships(links));
  await add("word/styles.xml", styles);
  await add("word/numbering.xml", numbering);
  await add(
    "word/document.xml",
    `<w:document ${WORDS} xmlns:m="${OFFICE}/officeDocument/2006/math" xmlns:r="${RELATIONSHIPS}"><w:body>${text}<w:sectPr/></w:body></w:document>`,
  );
  return new Uint8Array(await (await writer.close()).arrayBuffer());
}

/** As a PNG, each would have many megabytes. The file as it is may lie on its side: only the browser knows. */
function photoOf(picture: ImageBitmap, width: number, height: number): Promise<Blob> {
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext("2d")!;
  // The format knows nothing transparent.
  context.fillStyle = "white";
  context.fillRect(0, 0, width, height);
  context.drawImage(picture, 0, 0, width, height);
  return canvas.convertToBlob({ type: PHOTO, quality: 0.8 });
}

/** Word processors don't know all kinds of pictures that notes show. `drawing`: the picture itself, where no file holds it. */
export async function pngOfPicture(name: string, knowledgeBaseId: string, drawing?: string): Promise<DocxPicture[]> {
  try {
    if (drawing !== undefined) return await pngsOfSvg(drawing, LONGEST_SHAPE);
    const file = await readStoredFile(LOCAL_FILE_PLACEHOLDER + name, knowledgeBaseId);
    if (/\.svg$/i.test(name)) return await pngsOfSvg(await file.text());
    const bitmap = await createImageBitmap(file);
    // Its place on the page follows from its own size.
    const { width, height } = bitmap;
    const scale = Math.min(1, WIDEST_PIXELS / width);
    const draw = /\.(?:jpe?g|webp)$/i.test(name) ? photoOf : pngOf;
    const content = await draw(bitmap, Math.ceil(width * scale), Math.ceil(height * scale));
    bitmap.close();
    return [{ content, width, height }];
  } catch (error) {
    console.warn("A picture was left out of an export", error);
    return [];
  }
}

/** Drawn larger than it stands on the page, where it would be coarse else. What is longer than `longestShape` times its width comes in parts. */
async function pngsOfSvg(svg: string, longestShape = Number.POSITIVE_INFINITY): Promise<DocxPicture[]> {
  const image = new Image();
  // From a `blob:` address with text in it, the canvas could not be read.
  image.src = `data:image/svg+xml;charset=utf-8,${encodeURIComponent(svg)}`;
  await image.decode();
  const { naturalWidth: width, naturalHeight } = image;
  const parts = Math.ceil(naturalHeight / (width * longestShape)) || 1;
  const height = naturalHeight / parts;
  const scale = Math.min(2, MOST_PIXELS_A_SIDE / Math.max(width, height));
  const pngs = Array.from({ length: parts }, async (_, i) => {
    const content = await pngOf(image, Math.ceil(width * scale), Math.ceil(height * scale), i * height, height);
    return { content, width, height };
  });
  return Promise.all(pngs);
}

/** `top` and `tall`: the part of the picture, in its own size. */
function pngOf(
  picture: ImageBitmap | HTMLImageElement,
  width: number,
  height: number,
  top = 0,
  tall = picture.height,
): Promise<Blob> {
  const canvas = new OffscreenCanvas(width, height);
  canvas.getContext("2d")!.drawImage(picture, 0, top, picture.width, tall, 0, 0, width, height);
  return canvas.convertToBlob();
}

const pictures = new RegExp(
  `${PICTURE_SIGN}([^${PICTURE_SIGN}]*)${PICTURE_SIGN}([^${PICTURE_SIGN}]*) (\\d+)${PICTURE_SIGN}`,
  "g",
);

const link = (id: string, type: string, target: string) =>
  `<Relationship Id="${id}" Type="${RELATIONSHIPS}/${type}" Target="${target}"/>`;
const relationships = (links: readonly string[]) =>
  `<Relationships xmlns="${OFFICE}/package/2006/relationships">${links.join("")}</Relationships>`;

const contentTypes = `<Types xmlns="${OFFICE}/package/2006/content-types">
<Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>
<Default Extension="png" ContentType="image/png"/>
<Default Extension="jpeg" ContentType="image/jpeg"/>
<Override PartName="/word/document.xml" ContentType="${PARTS}.document.main+xml"/>
<Override PartName="/word/styles.xml" ContentType="${PARTS}.styles+xml"/>
<Override PartName="/word/numbering.xml" ContentType="${PARTS}.numbering+xml"/>
</Types>`;

/** Sizes are half points. */
const style = (id: string, name: string, size: number) =>
  `<w:style w:type="paragraph" w:styleId="${id}"><w:name w:val="${name}"/><w:pPr><w:spacing w:before="240" w:after="120"/></w:pPr><w:rPr><w:b/><w:bCs/><w:sz w:val="${size}"/><w:szCs w:val="${size}"/></w:rPr></w:style>`;
const styles = `<w:styles ${WORDS}>${style("Title", "Title", 48)}${[36, 30, 26, 24, 22, 22].map((size, i) => style(`Heading${i + 1}`, `heading ${i + 1}`, size)).join("")}</w:styles>`;

const levels = Array.from({ length: 9 }, (_, level) => {
  const indent = `<w:pPr><w:ind w:left="${360 * (level + 1)}" w:hanging="360"/></w:pPr>`;
  return `<w:lvl w:ilvl="${level}"><w:numFmt w:val="bullet"/><w:lvlText w:val="•"/><w:lvlJc w:val="left"/>${indent}</w:lvl>`;
});
const numbering = `<w:numbering ${WORDS}><w:abstractNum w:abstractNumId="0">${levels.join("")}</w:abstractNum><w:num w:numId="1"><w:abstractNumId w:val="0"/></w:num></w:numbering>`;

/** `number`: each drawing has its own, also where two show one picture. `title`: as XML. */
function drawing({ width, height }: DocxPicture, id: string, number: number, room: number, title: string): string {
  const scale = UNITS_PER_PIXEL * Math.min(1, room / width, HIGHEST_PIXELS / height);
  const size = `cx="${Math.round(width * scale)}" cy="${Math.round(height * scale)}"`;
  const about = `id="${number}" name="Picture ${number}" descr="${title}"`;
  const art = `${OFFICE}/drawingml/2006`;
  return `<w:drawing><wp:inline xmlns:wp="${art}/wordprocessingDrawing"><wp:extent ${size}/><wp:docPr ${about}/><a:graphic xmlns:a="${art}/main"><a:graphicData uri="${art}/picture"><pic:pic xmlns:pic="${art}/picture"><pic:nvPicPr><pic:cNvPr ${about}/><pic:cNvPicPr/></pic:nvPicPr><pic:blipFill><a:blip r:embed="${id}"/><a:stretch><a:fillRect/></a:stretch></pic:blipFill><pic:spPr><a:xfrm><a:off x="0" y="0"/><a:ext ${size}/></a:xfrm><a:prstGeom prst="rect"><a:avLst/></a:prstGeom></pic:spPr></pic:pic></a:graphicData></a:graphic></wp:inline></w:drawing>`;
}
