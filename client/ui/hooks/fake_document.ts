/*
 * Puts a small tree of nodes where React DOM expects the browser's document, so that it can
 * create, insert and remove them and a test can read the text back through `textContent`.
 * Attributes and event listeners are accepted and forgotten.
 */
import { vi } from "vitest";

/** For tests of hooks in Node: as much of a document as React needs to put texts into elements. */
export function stubDocument(): void {
  const document = Object.assign(new FakeNode(9, "#document", null), {
    createElement: (name: string) => new FakeNode(1, name.toUpperCase(), document),
    createTextNode: (text: string) => new FakeNode(3, "#text", document, text),
    activeElement: null,
    defaultView: globalThis,
  });
  vi.stubGlobal("document", document);
  vi.stubGlobal("window", globalThis);
  vi.stubGlobal("HTMLIFrameElement", class {});
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
}

class FakeNode {
  childNodes: FakeNode[] = [];
  parentNode: FakeNode | null = null;
  namespaceURI = "http://www.w3.org/1999/xhtml";
  style = {};
  constructor(
    readonly nodeType: number,
    readonly nodeName: string,
    readonly ownerDocument: unknown,
    public nodeValue = "",
  ) {}
  get tagName(): string {
    return this.nodeName;
  }
  get textContent(): string {
    return this.nodeValue + this.childNodes.map((child) => child.textContent).join("");
  }
  set textContent(text: string) {
    this.childNodes = [];
    // A text node holds its text itself. An element gets a single text child instead, or none for
    // an empty text.
    if (this.nodeType === 3) this.nodeValue = text;
    else if (text) this.appendChild(new FakeNode(3, "#text", this.ownerDocument, text));
  }
  get firstChild(): FakeNode | null {
    return this.childNodes[0] ?? null;
  }
  appendChild(child: FakeNode): void {
    this.insertBefore(child, null);
  }
  insertBefore(child: FakeNode, before: FakeNode | null): void {
    // Leaving the old parent comes first, since a move within one parent shifts the places: in a,
    // b, c, putting a before c finds c at 1 once a is out, which gives b, a, c.
    child.parentNode?.removeChild(child);
    this.childNodes.splice(before ? this.childNodes.indexOf(before) : this.childNodes.length, 0, child);
    child.parentNode = this;
  }
  removeChild(child: FakeNode): void {
    this.childNodes.splice(this.childNodes.indexOf(child), 1);
    child.parentNode = null;
  }
  addEventListener(): void {}
  removeEventListener(): void {}
  setAttribute(): void {}
}
