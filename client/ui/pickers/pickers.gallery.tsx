/*
 * Sample page with one live example of each lazy picker; the emoji and file samples report the
 * choice in a toast.
 */
import { useState } from "react";
import type { GalleryPage } from "../gallery/gallery_page.ts";
import { toast } from "../popups/toast.ts";
import { LazyDatePicker, LazyDragArea, LazyEmojiPicker } from "./lazy_pickers.tsx";

export default {
  title: "Pickers",
  samples: [
    { name: "A day", show: Day },
    { name: "An emoji", show: () => <LazyEmojiPicker onSelectEmoji={({ native }) => toast.info(`Chose ${native}`)} /> },
    { name: "A file", show: () => <LazyDragArea onFiles={([file]) => toast.info(file.name)} /> },
  ],
} satisfies GalleryPage;

function Day() {
  // Months count from 0: this is 31 January 2028, and the earliest day is 10 January.
  const [day, setDay] = useState(new Date(2028, 0, 31));
  return <LazyDatePicker value={day} onChange={setDay} minDate={new Date(2028, 0, 10)} />;
}
