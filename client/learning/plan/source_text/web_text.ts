const BLOCKS = "p,div,li,dt,dd,h1,h2,h3,h4,h5,h6,tr,caption,figcaption,summary,blockquote,pre,section,article,br";

/** In a document of its own: nothing of the page runs, and nothing is loaded. */
export function textOfWebPage(html: string): string {
  const page = new DOMParser().parseFromString(html, "text/html");
  for (const element of page.querySelectorAll("script,style,noscript,template,nav,iframe")) element.remove();
  for (const cell of page.querySelectorAll("td,th")) cell.append(" ");
  for (const block of page.querySelectorAll(BLOCKS)) block.append("\n");
  return (page.body.textContent ?? "")
    .split("\n")
    .map((line) => line.replace(/\s+/g, " ").trim())
    .filter((line) => line)
    .join("\n");
}
