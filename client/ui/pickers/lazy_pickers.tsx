/*
 * Gives each picker a loader that imports its module dynamically, so this module does not itself
 * pull in their code. They share one spinner element.
 */
import { lazyComponent } from "../controls/lazy_component.ts";
import { CenteredSpinner } from "../controls/spinner.tsx";

const spinner = <CenteredSpinner />;

export const LazyDatePicker = lazyComponent(async () => (await import("./date_picker.tsx")).DatePicker, spinner);
export const LazyDragArea = lazyComponent(async () => (await import("./drag_area.tsx")).DragArea, spinner);
export const LazyEmojiPicker = lazyComponent(async () => (await import("./emoji_picker.tsx")).EmojiPicker, spinner);
