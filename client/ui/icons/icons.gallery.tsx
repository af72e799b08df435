/*
 * Shows each export of `icons.ts` in a grid, labelled with its handle minus the "Icon" ending. The
 * drawing is looked up by `iconName` through `NamedIcon`, so the page also shows whether a name
 * that comes with data finds its icon.
 */
import type { GalleryPage } from "../gallery/gallery_page.ts";
import * as icons from "./icons.ts";
import { NamedIcon } from "./named_icon.tsx";

export default {
  title: "Icons",
  samples: [
    {
      name: `${Object.keys(icons).length} icons`,
      show: () => (
        <div className="grid grid-cols-[repeat(auto-fill,minmax(104px,1fr))] gap-1 text-xs">
          {Object.entries(icons).map(([name, { iconName }]) => (
            <div key={name} title={iconName} className="flex flex-col items-center gap-1 rounded-sm px-1 py-2">
              <NamedIcon icon={iconName} size={20} />
              <span className="w-full truncate text-center zq-clr-content-tertiary">{name.replace(/Icon$/, "")}</span>
            </div>
          ))}
        </div>
      ),
    },
  ],
} satisfies GalleryPage;
