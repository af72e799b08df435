import * as RichTextStore from "#client/model/rich_text/rich_text_store.ts";
import { getZibIdsFromRichText } from "#client/model/rich_text/zib_references.ts";
import { getZibCollection } from "#client/model/zib/zib_lookup.ts";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import type { RichText } from "#client/records/rich_text.ts";
import { headingNames } from "../markdown/markdown_file.ts";

export interface HeadingPlace {
  documentId: string;
  name: string;
}

/** Links to headings name the file and the heading. Files are looked through once somebody links into them. */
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

  /** To be called before the text is written. */
  async findIn(text: RichText): Promise<void> {
    for (const id of new Set(getZibIdsFromRichText(text))) {
      if (this.hasFile(id) || this.places.has(id)) continue;
      const zib = await getZibCollection(this.knowledgeBaseId).findOneAsync(id);
      if (!zib?.getFontSize()) continue;
      const document = (await zib.getAncestorsAsync()).findLast((ancestor) => this.hasFile(ancestor._id));
      if (!document || this.lookedThrough.has(document._id)) continue;
      this.lookedThrough.add(document._id);
      const nameOf = headingNames();
      nameOf(RichTextStore.toString(document.key, { knowledgeBaseId: this.knowledgeBaseId }));
      await this.lookThrough(document, document._id, nameOf);
    }
  }

  private async lookThrough(zib: ZibObject, documentId: string, nameOf: (heading: string) => string): Promise<void> {
    for (const child of await zib.childrenZibAsync()) {
      if (this.hasFile(child._id)) continue;
      if (child.getFontSize()) {
        const text = RichTextStore.toString(child.getText(), { knowledgeBaseId: this.knowledgeBaseId });
        this.places.set(child._id, { documentId, name: nameOf(text) });
      }
      await this.lookThrough(child, documentId, nameOf);
    }
  }
}
