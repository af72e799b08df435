/*
 * Decides which lines are drawn without a bullet and stores the choices behind that. The setters
 * write to the note: a slot for a whole document, and one field each for a line that shows its
 * bullet and for a line without one on its own. `renderAsNoBullet` brings powerups, the line's
 * field, its parent's setting and its place in the portal together. It leaves the question of
 * structure to `canDisplayAsNoBullet`.
 */
import { BuiltInPowerupCode, PowerupSlotCodes } from "#client/records/builtin_powerups.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { powerupDontDisplayBullet } from "../powerups/registry.ts";
import { dependOnFields } from "../zib/zib_lookup.ts";
import { definePortalMethods, defineZibMethods, type PortalView, type ZibObject } from "../zib/zib_object.ts";
import { putShownChildrenBehind } from "./headings.ts";

/**
 * A document can be written without bullets, like a letter. Lines in it that structure others keep theirs, and so do those
 * for which the user asks.
 */
export interface Bullets {
  hideBulletsInDoc(): boolean;
  setDocumentLevelNoBulletMode(isOn: boolean): Promise<void>;
  /** In a document without bullets. Lines below one that gets its bullet back follow it from then on. */
  setNoBullet(hasNoBullet: boolean, options?: { dontOutdent?: boolean }): Promise<void>;
  /** This line alone, in any document. */
  getIsIndividualNoBullet(): boolean;
  setIndividualNoBullet(hasNoBullet: boolean): Promise<void>;

  canDisplayAsNoBullet(options?: { ignoreChildrenCheck?: boolean }): boolean;
  /** Lines directly below it may be without bullets. */
  isHardNoBulletBoundary(): boolean;
}

export interface BulletInPortal {
  /** Whether the outline draws the line without a bullet. */
  renderAsNoBullet(options?: { skipPowerup?: boolean; tableHeader?: boolean }): boolean;
}

/**
 * Makes the methods known to the type checker. Their bodies come from the two define calls below,
 * so a new method needs both.
 */
declare module "../zib/zib_object.ts" {
  interface ZibObject extends Bullets {}
  interface PortalView extends BulletInPortal {}
}

const { Document, MultiLineCard, SingleColumn } = BuiltInPowerupCode;
const { HideBullets } = PowerupSlotCodes.Document;
const { APPLIED_POWERUPS, LEGACY_NO_BULLET, POWERUP_SLOTS, SHOW_BULLET, SPECIAL_PLACEHOLDER_TYPE } = ZibFieldKeys;
const look = { fields: { [APPLIED_POWERUPS]: 1, [POWERUP_SLOTS]: 1 } };

defineZibMethods<Bullets>(
  { write: ["setDocumentLevelNoBulletMode", "setNoBullet", "setIndividualNoBullet"] },
  {
    hideBulletsInDoc() {
      return this.getPowerupPropertyBoolean(Document, HideBullets);
    },
    async setDocumentLevelNoBulletMode(isOn) {
      // Only switching off is limited to documents. Switching on is written for whatever line it
      // is called on.
      if (!isOn && !this.isTaggedAsDocument()) return;
      await this.setPowerupPropertyAsEnum(Document, HideBullets, String(isOn));
      if (isOn) void recordUsage(Trackables.hideDocumentBullets);
    },
    async setNoBullet(hasNoBullet, { dontOutdent } = {}) {
      // The field holds the opposite of the argument, and a missing one counts as hidden:
      // `setNoBullet(true)` on an untouched line writes nothing.
      if (hasNoBullet === !this[SHOW_BULLET]) return;
      await this.update({ [SHOW_BULLET]: !hasNoBullet });
      // Lines below move out only when a bullet comes back. They stay below a heading or a
      // document, or when the caller asks for that.
      const keepsChildren = hasNoBullet || dontOutdent || this.getFontSize() || this.isTaggedAsDocument();
      if (!keepsChildren) await putShownChildrenBehind(this);
    },
    getIsIndividualNoBullet() {
      dependOnFields(this, LEGACY_NO_BULLET);
      return !!this[LEGACY_NO_BULLET];
    },
    async setIndividualNoBullet(hasNoBullet) {
      if (hasNoBullet !== this.getIsIndividualNoBullet()) await this.update({ [LEGACY_NO_BULLET]: hasNoBullet });
    },

    canDisplayAsNoBullet({ ignoreChildrenCheck } = {}) {
      dependOnFields(this, SPECIAL_PLACEHOLDER_TYPE);
      if (this.getIsListItem() || this.hasPowerup(MultiLineCard) || this[SPECIAL_PLACEHOLDER_TYPE]) return false;
      const hasNothingBelow = this.numOfNonPowerupPropertyAndNonEmbeddedSearchChildren() === 0;
      // A line with others below it structures them and keeps its bullet, unless it has a font
      // size. With two ordinary children and no font size the answer is false, even directly below
      // a document.
      if (!ignoreChildrenCheck && !hasNothingBelow && !this.getFontSize()) return false;
      const parent = this.parentZib(look);
      // Only the direct parent counts: below a plain line the bullet stays. A document itself, or
      // a line without a parent, never qualifies.
      return !this.isTaggedAsDocument() && !!parent && (!!parent.getFontSize() || parent.isHardNoBulletBoundary());
    },
    isHardNoBulletBoundary() {
      return this.isTaggedAsDocument() || this.hasPowerup(SingleColumn);
    },
  },
);

definePortalMethods<BulletInPortal>(
  {},
  {
    renderAsNoBullet({ skipPowerup, tableHeader } = {}) {
      // Comes before the line's own field, so such a powerup hides even a bullet that was asked
      // for.
      if (!skipPowerup && this.getAppliedPowerupCodes().some(powerupDontDisplayBullet)) return true;
      dependOnFields(this, SHOW_BULLET);
      if (this[SHOW_BULLET]) return false;
      const decider = deciderOf(this);
      const isContext = (zib: ZibObject) => zib._id === this.portalId;
      // The line or its decider has to be what the portal shows at its top. Lines deeper down keep
      // their bullets, as do those without a decider.
      if (!decider?.hideBulletsInDoc() || !(isContext(this) || isContext(decider))) return false;
      return this.canDisplayAsNoBullet() || (!!tableHeader && this.isTableView());
    },
  },
);

/** The parent says whether there are bullets. Lines in columns ask the document around the columns. */
function deciderOf(line: PortalView) {
  // From a line in a column the way goes to the column, to what holds the columns, and to the
  // parent of that. Where one is missing the result is undefined.
  const parent = line.parentZib(look);
  return parent?.hasPowerup(SingleColumn) ? parent.parentZib()?.parentZib(look) : parent;
}
