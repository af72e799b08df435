import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { getZibIdsFromRichText } from "#client/model/rich_text/zib_references.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { headingNames } from "../markdown/markdown_file.ts";

export interface HeadingPlace {
  documentId: string;
  name: string;
}

/**
 * Links to headings name the file and the heading. Other lines to which something leads get names of their own. Files are looked
 * through once they are written, or somebody links into them.
 */
export class HeadingPlaces {
  private readonly places = new Map<string, HeadingPlace>();
  private readonly lookedThrough = new Set<string>();

  constructor(
    private readonly knowledgeBaseId: string,
    private readonly hasFile: (zibId: string) => boolean,
  ) {}

  placeOf(zibId: string): HeadingPlace | undefined {
    return this.places.get(zibId);
  }

  /** Stands at the end of the line. Headings need none. */
  nameOfLine(zibId: string): string | undefined {
    const name = this.places.get(zibId)?.name;
    return name?.startsWith("^") ? name : undefined;
  }

  /** To be called before the text is written. */
  async findIn(text: RichText): Promise<void> {
    for (const id of new Set(getZibIdsFromRichText(text))) {
      if (this.hasFile(id) || this.places.has(id)) continue;
      const zib = await getZibCollection(this.knowledgeBaseId).findOneAsync(id);
      const document = (await zib?.getAncestorsAsync())?.findLast((ancestor) => this.hasFile(ancestor._id));
      if (document) await this.findLines(document);
    }
  }

  /** To be called before the file is written. */
  async findLines(document: ZibObject): Promise<void> {
    if (this.lookedThrough.has(document._id)) return;
    this.lookedThrough.add(document._id);
    const nameOfHeading = headingNames();
    nameOfHeading(RichTextStore.toString(document.key, { knowledgeBaseId: this.knowledgeBaseId }));
    let lines = 0;
    await this.lookThrough(document, document._id, (heading) =>
      heading === undefined ? `^line-${++lines}` : nameOfHeading(heading),
    );
  }

  private async lookThrough(zib: ZibObject, documentId: string, nameOf: (heading?: string) => string): Promise<void> {
    for (const child of await zib.childrenZibAsync()) {
      if (this.hasFile(child._id)) continue;
      if (child.getFontSize()) {
        const text = RichTextStore.toString(child.getText(), { knowledgeBaseId: this.knowledgeBaseId });
        this.places.set(child._id, { documentId, name: nameOf(text) });
      } else if (!child.isPortal() && (await this.isLinkedByFile(child))) {
        this.places.set(child._id, { documentId, name: nameOf() });
      }
      await this.lookThrough(child, documentId, nameOf);
    }
  }

  /** What leads there from other documents stays at home, and in the file the name would only be in the way. */
  private async isLinkedByFile(zib: ZibObject): Promise<boolean> {
    const ids = [...new Set(await zib.referencedZibIdsAsync())];
    // Mostly the first one is enough, and a column of a large table has thousands. One by one they would take seconds.
    for (const some of [ids.slice(0, 1), ids.slice(1)]) {
      const notes = await getZibCollection(this.knowledgeBaseId).findManyAsync(some);
      const areInFile = await Promise.all(notes.map((note) => this.standsInFile(note)));
      if (areInFile.includes(true)) return true;
    }
    return false;
  }

  private async standsInFile(zib: ZibObject): Promise<boolean> {
    const hasFileAround = (path: readonly ZibObject[]) => path.some(({ _id }) => this.hasFile(_id));
    const path = await zib.getAncestorsAsync();
    if (hasFileAround(path)) return true;
    const portals = await Promise.all(path.map((each) => each.directlyIncludedPortalsInAsync()));
    for (const portal of portals.flat()) {
      // Files leave out the lists of what refers to a note.
      const isWritten = !portal[ZibFieldKeys.EMBEDDED_SEARCH_ID] || portal.isTableView();
      if (isWritten && hasFileAround(await portal.getAncestorsAsync())) return true;
    }
    return false;
  }
}
