import { translate } from "#client/runtime/translate.ts";
import { PopupHostId, type PopupOptions, setPopupContent } from "#client/ui/popups/popup_hosts.ts";
import { toast } from "#client/ui/popups/toast.ts";
import { CardDialog, type CardDialogProps } from "./card_dialog.tsx";
import { type CardOptions, changeCardOptions } from "./card_options.ts";

/** Parts of the text without a word are left out. Without any there is nothing to ask for. */
export function openCardDialog({
  mode = "flashcards",
  onClose,
  sections,
  ...props
}: CardDialogProps & Pick<PopupOptions, "onClose"> & { mode?: CardOptions["genMode"] }): void {
  const written = sections.filter(({ children, text }) => children?.length || text.trim() !== "");
  if (written.length === 0) {
    toast.error(translate("There is no text here that flashcards could be made of."));
    return;
  }
  // It begins with what was asked for, whatever was made the last time.
  void changeCardOptions({ genMode: mode });
  setPopupContent(
    <CardDialog {...props} sections={written} />,
    {
      "aria-label": translate("Make flashcards"),
      size: "fullScreen",
      forcePopup: true,
      noShadow: true,
      noRadius: true,
      contentClassName: "relative h-full",
      onClose,
    },
    PopupHostId.AI_GENERATION,
  );
}
