import { useState } from "react";
import { Button } from "../controls/button.tsx";
import { EmptyState } from "../controls/empty_state.tsx";
import type { GalleryPage } from "../gallery/gallery_page.ts";
import { useDisclosure } from "../hooks/use_disclosure.ts";
import { confirmUser } from "../popups/confirm_user.tsx";
import { BottomSheet } from "./bottom_sheet.tsx";
import { FullScreenPopup } from "./full_screen_popup.tsx";

export default {
  title: "Sheets",
  samples: [
    { name: "From the lower edge", show: Sheets },
    { name: "Over the whole window", show: FullScreen },
  ],
} satisfies GalleryPage;

function Sheets() {
  const [shown, show] = useState<"stops" | "draft">();
  return (
    <div className="flex gap-3">
      <Button onClick={() => show("stops")}>With a stop half way</Button>
      <Button onClick={() => show("draft")}>With something to lose</Button>
      <BottomSheet
        open={shown === "stops"}
        onClose={() => show(undefined)}
        height={400}
        snapPoints={[0, 0.5, 1]}
        aria-label="Biology"
        header={() => <h2 className="font-semibold">Biology</h2>}
      >
        <p className="mb-3 text-ui zq-clr-content-secondary">Drag it down and up again.</p>
        <Button>Practice 6</Button>
      </BottomSheet>
      <BottomSheet
        open={shown === "draft"}
        onClose={async () => (await confirmUser("Throw the draft away?")) && show(undefined)}
        aria-label="Draft"
      >
        Half a thought
      </BottomSheet>
    </div>
  );
}

function FullScreen() {
  const { isOpen, open, close } = useDisclosure();
  return (
    <>
      <Button onClick={open}>Full screen</Button>
      <FullScreenPopup className="grid place-items-center zq-clr-background-primary">
        {isOpen && <EmptyState title="Nothing else in sight" action={<Button onClick={close}>Leave</Button>} />}
      </FullScreenPopup>
    </>
  );
}
