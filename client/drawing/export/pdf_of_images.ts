/**
 * Writes a PDF by hand, with one JPEG filling each page. Bytes are gathered in order while a
 * running length records where each object begins; the table at the end is made from those
 * offsets. Everything must therefore go through `write`, and the table must come last.
 */
export interface PdfPage {
  jpeg: Uint8Array;
  /** In pixels. */
  imageWidth: number;
  imageHeight: number;
  /** On paper, in points: 72 are an inch. */
  width: number;
  height: number;
}

/** A PDF in which each page is one picture. */
export function pdfOfImages(pages: readonly PdfPage[]): Blob {
  const encoder = new TextEncoder();
  const parts: Uint8Array[] = [];
  const offsets: number[] = [];
  let length = 0;
  const write = (part: string | Uint8Array) => {
    const bytes = typeof part === "string" ? encoder.encode(part) : part;
    parts.push(bytes);
    length += bytes.length;
  };
  const writeObject = (id: number, dictionary: string, stream?: string | Uint8Array) => {
    // Taken before the header is written, as the table has to point at the object's number.
    offsets[id] = length;
    write(`${id} 0 obj\n${dictionary}\n`);
    if (stream !== undefined) {
      write("stream\n");
      write(stream);
      write("\nendstream\n");
    }
    write("endobj\n");
  };

  // The second line tells programs that copy the file that it is no text.
  write("%PDF-1.4\n");
  write(new Uint8Array([0x25, 0xe2, 0xe3, 0xcf, 0xd3, 0x0a]));
  // Ids 1 and 2 are the catalog and the page tree. Each page takes three in a row: page 0 has 3, 4
  // and 5, page 1 has 6, 7 and 8.
  const firstOf = (page: number) => 3 + page * 3;
  const kids = pages.map((_, i) => `${firstOf(i)} 0 R`).join(" ");
  writeObject(1, "<< /Type /Catalog /Pages 2 0 R >>");
  writeObject(2, `<< /Type /Pages /Kids [${kids}] /Count ${pages.length} >>`);
  for (const [i, { jpeg, imageWidth, imageHeight, width, height }] of pages.entries()) {
    const [page, content, image] = [firstOf(i), firstOf(i) + 1, firstOf(i) + 2];
    const size = `${width.toFixed(2)} ${height.toFixed(2)}`;
    // An image in a PDF fills a square of one by one, so the matrix stretches it to the page's
    // size in points.
    const drawing = `q ${width.toFixed(2)} 0 0 ${height.toFixed(2)} 0 0 cm /Page Do Q`;
    writeObject(
      page,
      `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 ${size}] /Resources << /XObject << /Page ${image} 0 R >> >> /Contents ${content} 0 R >>`,
    );
    // The text is plain ASCII, so its length in characters is its length in bytes.
    writeObject(content, `<< /Length ${drawing.length} >>`, drawing);
    writeObject(
      image,
      `<< /Type /XObject /Subtype /Image /Width ${imageWidth} /Height ${imageHeight} /ColorSpace /DeviceRGB /BitsPerComponent 8 /Filter /DCTDecode /Length ${jpeg.length} >>`,
      jpeg,
    );
  }
  const start = length;
  // Index 0 is the free entry, written separately below. Each entry must be exactly 20 bytes,
  // hence the padding and the space before the line break.
  const entries = offsets.slice(1).map((offset) => `${String(offset).padStart(10, "0")} 00000 n \n`);
  write(`xref\n0 ${offsets.length}\n0000000000 65535 f \n${entries.join("")}`);
  write(`trailer\n<< /Size ${offsets.length} /Root 1 0 R >>\nstartxref\n${start}\n%%EOF\n`);
  return new Blob(parts as BlobPart[], { type: "application/pdf" });
}
