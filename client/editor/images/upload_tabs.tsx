/*
 * Keeps track of which way of bringing something in is chosen, and draws the control that switches
 * between the ways. `useUploadTab` holds the choice and stores each new one as the last used;
 * `UploadTabs` shows the segments and reports a press through `onShow`. Both should get the same
 * `offered` list, or the shown tab may have no segment.
 */
import { type ReactElement, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { createSetting, NOT_FOR_UNDO } from "#client/settings/setting_definition.ts";
import { SettingSyncType } from "#client/storage/documents/settings_stores.ts";
import { SegmentedControl } from "#client/ui/controls/segmented_control.tsx";
import { RecordLectureIcon, UploadIcon, WebsiteIcon, WikiCommonsIcon } from "#client/ui/icons/icons.ts";

/** Stored: never change one. */
export const UploadPopupTab = { Upload: 0, Link: 1, WikimediaCommons: 2, Record: 3 } as const;
export type UploadPopupTab = (typeof UploadPopupTab)[keyof typeof UploadPopupTab];

const lastUsedFileSelectorNodePopupTab = createSetting<UploadPopupTab>({
  key: "lastUsedFileSelectorNodePopupTab",
  syncType: SettingSyncType.Sync,
});

const { Upload, Record, Link, WikimediaCommons } = UploadPopupTab;
/**
 * This order is the order of the segments, whatever the order in `offered`. The labels are
 * translated only when drawn.
 */
const tabs = [
  { value: Upload, label: "Upload", icon: UploadIcon },
  { value: Record, label: "Record", icon: RecordLectureIcon },
  { value: Link, label: "Embed Link", icon: WebsiteIcon },
  { value: WikimediaCommons, label: "Image Search", icon: WikiCommonsIcon },
] as const;

/**
 * The ways in which something can be brought here, and how to take another. It begins with `first`, or with the way that
 * was taken last, for whatever that was.
 */
export function useUploadTab(
  offered: readonly UploadPopupTab[],
  first?: UploadPopupTab,
): [shown: UploadPopupTab, show: (tab: UploadPopupTab) => void] {
  // Read once and without subscribing, so a choice stored from elsewhere doesn't switch tabs under
  // the user. With `??`, a `first` of 0 is respected.
  const [tab, setTab] = useState(() => first ?? lastUsedFileSelectorNodePopupTab.getNonReactive());
  const show = (next: UploadPopupTab) => {
    setTab(next);
    void lastUsedFileSelectorNodePopupTab.set(next, NOT_FOR_UNDO);
  };
  // A stored 3 where only 0 and 1 are offered shows 0, and the stored value stays until the user
  // picks a tab. The list must not be empty.
  return [tab !== undefined && offered.includes(tab) ? tab : offered[0]!, show];
}

interface UploadTabsProps {
  offered: readonly UploadPopupTab[];
  shown: UploadPopupTab;
  onShow(tab: UploadPopupTab): void;
}

export function UploadTabs({ offered, shown, onShow }: UploadTabsProps): ReactElement {
  const segments = tabs
    .filter(({ value }) => offered.includes(value))
    .map(({ value, label, icon: TabIcon }) => ({ value, label: translate(label), icon: <TabIcon size={16} /> }));
  return <SegmentedControl<UploadPopupTab> theme="pill" value={shown} segments={segments} onSelect={onShow} />;
}
