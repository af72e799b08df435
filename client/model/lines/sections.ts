import { ZibType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";

/** Where bullets are hidden, a heading and what is written behind it are a section, though they are siblings. */
export interface Sections {
  /**
   * To be called before such a heading is closed: its section goes below it, and so closes with it. Answers whether there was
   * anything.
   */
  pullSiblingsBelowUnderneathOnCollapse(): Promise<boolean>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends Sections {}
}

/** A portal ends the sections of small headings only. */
const LEVEL_OF_PORTAL = 5;

defineZibMethods<Sections>(
  { write: ["pullSiblingsBelowUnderneathOnCollapse"] },
  {
    async pullSiblingsBelowUnderneathOnCollapse() {
      if (!this.getFontSize() || this.isTaggedAsDocument() || this.isTableView()) return false;
      const siblings = (await (await this.parentZibAsync())?.childrenZibAsync()) ?? [];
      const shown = siblings.filter((zib) => zib === this || !zib[ZibFieldKeys.IS_NOT_SHOWN_IN_EDITOR]);
      const following = shown.slice(shown.indexOf(this) + 1);
      const end = following.findIndex((zib) => levelOf(zib) <= levelOf(this));
      const section = (end < 0 ? following : following.slice(0, end)).map(({ _id }) => _id);
      return (await this.moveZibs(section, this, Number.POSITIVE_INFINITY)).size > 0;
    },
  },
);

function levelOf(zib: ZibObject): number {
  return zib.getFontSizeNumber() ?? (zib.type === ZibType.PORTAL ? LEVEL_OF_PORTAL : Number.POSITIVE_INFINITY);
}
