import { BuiltInPowerupCode } from "#client/records/builtin_powerups.ts";
import { PortalType } from "#client/records/stored_codes.ts";
import { ZibFieldKeys } from "#client/records/zib_fields.ts";
import { ONE_DAY_MS } from "#client/runtime/values/durations.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { createNestedSetting } from "#client/settings/setting_definition.ts";
import { recordUsage } from "#client/settings/usage/record_usage.ts";
import { Trackables } from "#client/settings/usage/trackables.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { Env } from "#libs/shared/env.ts";
import { getZibCollection, numberIdOrWarn } from "../zib/zib_lookup.ts";
import { defineZibMethods, type ZibObject } from "../zib/zib_object.ts";
import { type ShowOptions, type ZoomOptions, zibNavigation } from "./needs.ts";

/** What is opened as a page to show a Zib, and the portal in it through which its line is reached. */
export interface ZoomInformation {
  documentId: string;
  portalId: string;
}

interface GoToOptions extends ShowOptions {
  /** The line to scroll to in place of the Zib itself. Null leaves the document where it was. */
  anchorZibId?: string | null;
  /** Show it in this document. */
  documentIdOverride?: string;
}

/** Opening Zibs: in place within the document around them, or by themselves as the root of a page. */
export interface Navigation {
  goToZib(options?: GoToOptions): Promise<void>;
  zoomIntoZib(options?: ZoomOptions): Promise<void>;
  goToZibInSidebar(): Promise<void>;
  zoomIntoZibInSidebar(): Promise<void>;
  goToZibInPopup(): Promise<void>;
  goToZibInSidebarOrFallbackToPopup(): Promise<void>;
  zoomIntoZibInPopup(): Promise<void>;
  openGraphView(options?: ZoomOptions): Promise<void>;
  viewZibMetadata(): void;
  tryNavigateToSpecialPage(): Promise<boolean>;

  /** Whether the Zib is looked at by itself rather than as a line: documents and tags are. */
  shouldZoomIntoDirectly(): boolean;
  /** From memory. */
  getDocumentZoomInformation(): ZoomInformation;
  getDocumentZoomInformationAsync(): Promise<ZoomInformation>;
  /** Null for a Zib that the graph index has not met yet. */
  getDocumentZoomInformationTinyGraph(): Promise<ZoomInformation | null>;
}

declare module "../zib/zib_object.ts" {
  interface ZibObject extends Navigation {}
}

const { UsedAsTag } = BuiltInPowerupCode;

/** With so many children a Zib is opened itself rather than the document around it. */
const CHILDREN_OF_OWN_PAGE = 10;
const DAYS_KEPT = 30;

/** By the number of the day: how often each Zib was opened. */
const visitsByDay = createNestedSetting<Record<string, number>>({
  key: "zibVisitsByDay",
  syncType: SettingSyncType.Sync,
  defaultValue: {},
});

defineZibMethods<Navigation>(
  {},
  {
    async goToZib({ anchorZibId, documentIdOverride: documentId, ...options } = {}) {
      if (await this.tryNavigateToSpecialPage()) return;
      const place = documentId ? { documentId, portalId: documentId } : await placeOf(await gridAround(this));
      const anchorId = anchorZibId === null ? undefined : (anchorZibId ?? this._id);
      await zibNavigation().showLine({ ...(await lineAt(this, place)), anchorId }, options);
      countVisit(this);
    },
    async zoomIntoZib(options = {}) {
      if (!options.skipSpecialPageNavigation && (await this.tryNavigateToSpecialPage())) return;
      const page = await pageOf(this);
      if (!page) return this.goToZib(options);
      await zibNavigation().showAsPage(page, options);
      void recordUsage(Trackables.ZoomIntoZib);
      void recordUsage(Trackables.OutlinerFeatureUsed, { feature: "zoomIntoZib" });
      countVisit(this);
    },
    async goToZibInSidebar() {
      await zibNavigation().showLineInSidebar(await lineAt(this, await placeOf(await gridAround(this))));
    },
    zoomIntoZibInSidebar() {
      if (Env.mobile.mode.isPhone) return this.zoomIntoZib();
      return zibNavigation().showAsPageInSidebar(this);
    },
    async goToZibInPopup() {
      await zibNavigation().showLineInPopup(await lineAt(this, await placeOf(await gridAround(this))));
    },
    goToZibInSidebarOrFallbackToPopup() {
      return zibNavigation().hasRoomBeside() ? this.goToZibInSidebar() : this.goToZibInPopup();
    },
    zoomIntoZibInPopup() {
      return zibNavigation().showAsPageInPopup(this);
    },
    openGraphView(options) {
      return zibNavigation().showAsPage(this, { ...options, pathPrefix: "graph" });
    },
    viewZibMetadata() {
      zibNavigation().showInformation(this);
    },
    tryNavigateToSpecialPage() {
      return zibNavigation().openSpecialPage(this);
    },

    shouldZoomIntoDirectly() {
      if (this.isTaggedAsDocument() || this.hasPowerup(UsedAsTag)) return true;
      const parent = this.parentZib();
      if (!parent) return false;
      return parent.representsPowerup(UsedAsTag) || (parent.hasPowerup(UsedAsTag) && this.isTaggedWithParent());
    },
    getDocumentZoomInformation() {
      const page = (zib: ZibObject) => ({ documentId: zib._id, portalId: zib._id });
      const isShownIn = (context: ZibObject) => this.portalContext(context._id).filteredIsVisibleInPortal();
      if (this.numChildren() >= CHILDREN_OF_OWN_PAGE || this.shouldZoomIntoDirectly()) return page(this);
      const around = this.firstAncestorMatchingPredicate((zib) => zib.shouldZoomIntoDirectly() && isShownIn(zib));
      if (around) return page(around);
      const isPlace = (zib: ZibObject) => zib[ZibFieldKeys.PORTAL_TYPE] !== PortalType.EMBEDDED_QUEUE;
      const shownThrough = this.documentsAndPortalInZoom(undefined, isPlace).at(-1);
      if (shownThrough) return { documentId: shownThrough.document._id, portalId: shownThrough.portal._id };
      return page(this.getAncestors().find(isShownIn) ?? this);
    },
    async getDocumentZoomInformationAsync() {
      await Promise.all([this.getAncestorsAsync(), this.documentsInAsync()]);
      return this.getDocumentZoomInformation();
    },
    async getDocumentZoomInformationTinyGraph() {
      const numberId = numberIdOrWarn(this, "getDocumentZoomInformation");
      const graph = await this.getTinyGraphAsync();
      return (numberId && (await graph.getDocumentZoomInformation(numberId))) || null;
    },
  },
);

/** The page of a table is that of the tag in it. A table of notes that live elsewhere has none: it is a part of its document. */
async function pageOf(zib: ZibObject): Promise<ZibObject | undefined> {
  if (!zib.isTableView()) return zib;
  const tag = await zib.getTagForSearchPortalAsync();
  return tag?.parent === zib._id ? tag : undefined;
}

/** The cells of a simple table are a part of the document in which it stands, and no pages as other tagged notes are. */
async function gridAround(zib: ZibObject): Promise<ZibObject> {
  const above = await zib.getAncestorsAsync();
  return above.findLast((each) => each.isTableView() && each[ZibFieldKeys.SIMPLE_TABLE]) ?? zib;
}

/** What a property offers to choose from is a line of no document, so each of these is a page of its own. */
async function optionAround(zib: ZibObject): Promise<ZibObject | undefined> {
  const path = [...(await zib.getAncestorsAsync()), zib];
  const property = path.findLastIndex((each) => each !== zib && each.getIsSlot());
  return property < 0 ? undefined : path[property + 1];
}

async function placeOf(zib: ZibObject): Promise<ZoomInformation> {
  const option = await optionAround(zib);
  if (option) return { documentId: option._id, portalId: option._id };
  return (await zib.getDocumentZoomInformationTinyGraph()) ?? zib.getDocumentZoomInformationAsync();
}

async function lineAt(zib: ZibObject, { documentId, portalId }: ZoomInformation) {
  const document = await getZibCollection(zib.owner).findOneAsync(documentId);
  return { document: document ?? zib, portalId: document ? portalId : zib._id, zib, anchorId: zib._id };
}

function countVisit(zib: ZibObject): void {
  const day = Math.floor(currentTimeMs() / ONE_DAY_MS);
  const countOne = (visits?: Record<string, number>) => ({ ...visits, [zib._id]: (visits?.[zib._id] ?? 0) + 1 });
  // With each visit all of them are written.
  const options = { collectionMutationOptions: { dontAddToUndoRedo: true }, emptyBefore: String(day - DAYS_KEPT) };
  visitsByDay
    .setNested(String(day), countOne, options)
    .catch((error) => console.error("Failed to count a visit", error));
}
