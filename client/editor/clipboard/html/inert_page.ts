import type { TimeSlices } from "#client/runtime/waiting/time_slices.ts";

const CHUNK = 65_536;

/** Parses into a document without a window: its scripts never run, and nothing that it names is fetched. */
export function parsePage(html: string): HTMLElement {
  return bodyOf(new DOMParser().parseFromString(html, "text/html"));
}

export async function parsePageInSlices(html: string, slices: TimeSlices): Promise<HTMLElement> {
  const page = document.implementation.createHTMLDocument();
  page.open();
  const [write, close] = [page.write.bind(page), page.close.bind(page)];
  for (let at = 0; at < html.length; at += CHUNK) {
    write(html.slice(at, at + CHUNK));
    await slices.pause();
  }
  close();
  return bodyOf(page);
}

/** A field named "parentNode" takes the place of that property of its form, and an image named "body" that of the page. */
function bodyOf(page: Document): HTMLElement {
  for (const element of Document.prototype.querySelectorAll.call(page, "[name], [id]")) {
    for (const attribute of ["name", "id"]) Element.prototype.removeAttribute.call(element, attribute);
  }
  return page.body;
}
