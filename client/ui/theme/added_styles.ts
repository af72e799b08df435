/**
 * Rules that come in while the page runs. Its policy refuses `style` elements, which a foreign text could bring as well; sheets made by
 * scripts it leaves alone. Answers what takes them away.
 */
export function addStyles(css: string): () => void {
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(css);
  document.adoptedStyleSheets.push(sheet);
  return () => {
    document.adoptedStyleSheets = document.adoptedStyleSheets.filter((other) => other !== sheet);
  };
}
