import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";

export interface HeadingNode {
  header: ZibObject;
  children: HeadingNode[];
}

export interface Headings {
  /** "H1" to "H6". */
  getFontSize(): string | undefined;
  getFontSizeNumber(): number | undefined;
  /** Takes a level or its text. Anything that is no level makes the line a plain one. */
  setFontSize(size: number | string | undefined): Promise<void>;
  /** The headings below the Zib, each with those below it. What stands under a plain line is left out. */
  getAllDescendantHeadersInHierarchyStructure(): HeadingNode[];
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends Headings {}
}

const { Header, MultiLineCard } = BuiltInPowerupCode;
const { Size } = PowerupSlotCodes.Header;

defineZibMethods<Headings>(
  { write: ["setFontSize"] },
  {
    getFontSize() {
      return headingSize(this.getPowerupProperty(Header, Size));
    },
    getFontSizeNumber() {
      const size = this.getFontSize();
      return size ? Number(size[1]) : undefined;
    },
    async setFontSize(size) {
      const wasHeading = !!this.getFontSize();
      const next = headingSize(typeof size === "number" ? `H${size}` : size);
      // A plain line that has lines below it shows its bullet, so those would seem to belong to nothing.
      const losesChildren =
        wasHeading && !next && !this.isTaggedAsDocument() && this.portalContext(this._id).renderAsNoBullet();
      await this.setPowerupPropertyAsEnum(Header, Size, next);
      if (losesChildren) await putShownChildrenBehind(this);
      void recordUsage(Trackables.setFontSize);
    },
    getAllDescendantHeadersInHierarchyStructure() {
      const headings = this.childrenZibLazy({ fields }).filter((child) => child.getFontSize());
      return headings.map((header) => ({ header, children: header.getAllDescendantHeadersInHierarchyStructure() }));
    },
  },
);

const fields = { [ZibFieldKeys.APPLIED_POWERUPS]: 1, [ZibFieldKeys.POWERUP_SLOTS]: 1 };
const headingSize = (text: string | undefined) => (/^H[1-6]$/.test(text ?? "") ? text : undefined);

/** They become the siblings that follow their parent. The answers of a card stay below its question, which shows its bullet then. */
export async function putShownChildrenBehind(zib: ZibObject): Promise<void> {
  const children = (await zib.childrenZibAsync()).filter(
    (child) => !child[ZibFieldKeys.IS_NOT_SHOWN_IN_EDITOR] && !child.hasPowerup(MultiLineCard),
  );
  const parent = await zib.parentZibAsync();
  if (children.length > 0) await parent?.outdentZib(children.map(({ _id }) => _id));
}
