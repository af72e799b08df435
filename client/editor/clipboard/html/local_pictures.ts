const localImage = /(<img\s[^>]{0,2000}?src=["']?)(?:file|blob|cid):[^"'\s>]*/gi;

/** Whether the page names images that only the program which has copied it can read. */
export function hasLocalPictures(html: string): boolean {
  return html.search(localImage) >= 0;
}

/**
 * Word processors name their pictures by temporary files, and have them whole in the RTF that they copy too. Only their
 * order says which is which, so with different counts none is taken.
 */
export function withPicturesOfRtf(html: string, rtf: string): string {
  const pictures = hasLocalPictures(html) ? picturesOf(rtf) : [];
  if (pictures.length === 0 || pictures.length !== html.match(localImage)?.length) return html;
  return html.replace(localImage, (_, start: string) => start + pictures.shift());
}

function picturesOf(rtf: string): string[] {
  return rtf
    .split("{\\pict")
    .slice(1)
    .flatMap((picture) => {
      const kind = /\\(png|jpeg)blip/.exec(picture);
      // Behind its measures and its id, up to the end of its group. Each kind of file begins with its own bytes.
      const start = kind ? picture.toLowerCase().indexOf(kind[1] === "png" ? "89504e47" : "ffd8ff", kind.index) : -1;
      if (start < 0) return [];
      const digits = picture.slice(start, picture.indexOf("}", start)).replace(/[^\da-f]/gi, "");
      const bytes = digits.replace(/../g, (pair) => String.fromCharCode(Number.parseInt(pair, 16)));
      return `data:image/${kind![1]};base64,${btoa(bytes)}`;
    });
}
