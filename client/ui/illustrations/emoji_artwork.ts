/** The pictures of documents and folders. A few shapes in variants; the build writes them as files. */

const colors = { blue: "#3b76f0", green: "#178a5b", purple: "#8a5cf0", red: "#d9453d", yellow: "#bb7f00" };
/**
 * The keys become parts of file names, such as "folder-placeholder-dark", and the default pictures
 * of notes refer to "placeholder" by name.
 */
const placeholders = { placeholder: "#8a8a9c", "placeholder-dark": "#a3a3b3" };

const FOLDER =
  "M3 7a2.5 2.5 0 0 1 2.5-2.5H9l2.5 2.5h7A2.5 2.5 0 0 1 21 9.5V17a2.5 2.5 0 0 1-2.5 2.5h-13A2.5 2.5 0 0 1 3 17z";
/**
 * Painted before the front, which then lies over it where the two overlap.
 */
const OPEN_FOLDER_BACK = "M3 17V7a2.5 2.5 0 0 1 2.5-2.5H9l2.5 2.5H17a2.5 2.5 0 0 1 2.5 2.5V11H8z";
const OPEN_FOLDER_FRONT =
  "M8.5 11H21a1 1 0 0 1 1 1.3l-1.8 5.5a2.5 2.5 0 0 1-2.4 1.7H5a1.7 1.7 0 0 1-1.6-2.4l2.8-4.8A2.6 2.6 0 0 1 8.5 11z";
const SHEET = "M7 3h7l5.5 5.5v10A2.5 2.5 0 0 1 17 21H7a2.5 2.5 0 0 1-2.5-2.5v-13A2.5 2.5 0 0 1 7 3z";
const PAGE = "M6 3.5h12A2.5 2.5 0 0 1 20.5 6v12a2.5 2.5 0 0 1-2.5 2.5H6A2.5 2.5 0 0 1 3.5 18V6A2.5 2.5 0 0 1 6 3.5z";
/**
 * Begins with an absolute "M", so it can be appended to `SHEET` and drawn as a second part of the
 * same path.
 */
const LINES = "M8.5 13h7M8.5 16.5h4.5";

/**
 * "currentColor" is the `color` that `picture` sets on the root, so a shape needs no colour of its
 * own.
 */
const shape = (path: string, fillOpacity: number) =>
  `<path d="${path}" fill="currentColor" fill-opacity="${fillOpacity}"/>`;
const stroke = (path: string, color = "currentColor") => `<path d="${path}" stroke="${color}"/>`;
const picture = (color: string, shapes: string, opacity = 1) =>
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24" color="${color}" opacity="${opacity}" fill="none" stroke="currentColor" stroke-width="1.5" stroke-linecap="round" stroke-linejoin="round">${shapes}</svg>`;

/** SVG documents by the names of their files, without the extension. */
export function drawEmojiPictures(): Map<string, string> {
  const pictures = new Map<string, string>();
  // Each call adds four pictures: tinted and filled, each closed and open. Five colours with their
  // light variants and two placeholders make 12 calls and 48 folders.
  const addFolders = (name: string, color: string, opacity = 1) => {
    for (const [suffix, fill] of Object.entries({ "": 0.15, "-filled": 1 })) {
      // The back gets 0.4 of the front's opacity, 0.06 against 0.15 or 0.4 against 1, which keeps
      // the two parts apart in a single colour.
      const open = shape(OPEN_FOLDER_BACK, fill * 0.4) + shape(OPEN_FOLDER_FRONT, fill);
      pictures.set(`folder-${name}${suffix}`, picture(color, shape(FOLDER, fill), opacity));
      pictures.set(`folder-${name}${suffix}-open`, picture(color, open, opacity));
    }
  };
  // The sheet is fully opaque here, so the sign is white; one in the document's own colour would
  // vanish in it.
  const addDocument = (name: string, color: string, sign: string) =>
    pictures.set(`document-${name}`, picture(color, shape(SHEET, 1) + stroke(sign, "#fff")));

  for (const [name, color] of Object.entries(colors)) {
    addFolders(name, color);
    addFolders(`${name}-light`, color, 0.8);
    addDocument(name, color, LINES);
    // On a sheet of 0.15 opacity the lines take the picture's own colour instead of white.
    pictures.set(`document-${name}-light`, picture(color, shape(SHEET, 0.15) + stroke(LINES)));
  }
  for (const [name, color] of Object.entries(placeholders)) {
    addFolders(name, color);
    // No `shape` here: the root's "none" fill leaves just the outline and the lines.
    pictures.set(`document-${name}`, picture(color, stroke(SHEET + LINES)));
    pictures.set(`nested-document-${name}`, picture(color, stroke(`${SHEET}M9 10.5V15h6m-2-2 2 2-2 2`)));
  }
  addDocument("audio", colors.purple, "M9 13v2M12 10.5v7M15 12v4");
  addDocument("pdf", colors.red, "M10 17.5v-7h2.5a2 2 0 0 1 0 4H10");
  addDocument("web", colors.blue, "M8 14a4 4 0 1 0 8 0 4 4 0 1 0-8 0h8M12 10v8");
  addDocument("youtube", colors.red, "M10 10.5v6.5l5.5-3.25z");
  const signs = { empty: "", squiggle: "M7 14c2-6 4-6 4-2s2 5 6-2", text: "M8.5 8.5h7M12 8.5V16" };
  // These names end up in the paths that notes store, so renaming a key leaves stored paths
  // without a picture.
  for (const [name, sign] of Object.entries(signs)) {
    pictures.set(`drawing-page-${name}`, picture(colors.purple, shape(PAGE, 0.15) + stroke(sign)));
  }
  return pictures;
}
