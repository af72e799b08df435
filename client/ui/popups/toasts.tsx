import type { ReactElement } from "react";
import { createPortal } from "react-dom";
import { translate } from "#client/runtime/translate.ts";
import { useReactive } from "../hooks/use_reactive.ts";
import { keepToasts, letToastsGo, shownToasts } from "./toast.ts";
import { ToastCard } from "./toast_card.tsx";

export function Toasts(): ReactElement {
  const toasts = useReactive(() => shownToasts.get(), [], "Toasts");
  return createPortal(
    // The region is there before its first message: screen readers speak only of changes.
    <section
      aria-label={translate("Messages")}
      aria-live="polite"
      data-stays-reachable
      data-window-region={toasts.length > 0 || undefined}
      onPointerEnter={keepToasts}
      onPointerLeave={letToastsGo}
      onFocus={keepToasts}
      onBlur={letToastsGo}
      // Above what screens have at their foot, and the tutor's field; beside a dialog, away from its buttons, which may stand as low.
      className="pointer-events-none fixed right-4 bottom-[calc(8px+anchor(--chat-field_top,56px))] z-60 flex w-[340px] max-w-[calc(100vw-32px)] flex-col gap-2 [#root[inert]~&]:right-auto [#root[inert]~&]:bottom-2 [#root[inert]~&]:left-4"
    >
      {toasts.map((each) => (
        <ToastCard key={each.id} toast={each} />
      ))}
    </section>,
    document.body,
  );
}
