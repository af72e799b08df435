/*
 * Invites people without an account to sign up, ten minutes after they began. The start and the
 * closing are kept in local storage, so reloading neither begins the wait again nor brings back a
 * closed banner.
 */
import { type ReactElement, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { isSignedOut } from "#client/settings/account/accounts.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useDelayedFlag } from "#client/ui/hooks/use_delayed_flag.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { LoginIcon } from "#client/ui/icons/icons.ts";
import { openSignUpPopup } from "#client/window/routes/ways_in.ts";
import { localStorageIfAny, readLocalStorage } from "#libs/shared/local_storage.ts";
import { NewsBanner } from "./news_banners.tsx";

const START_KEY = "guestSessionStart";
const CLOSED_KEY = "guestBannerClosed";
const TIME_TO_LOOK_AROUND_MS = 600_000;

/** The first window of somebody without an account notes when they began. */
function timeUntilInvitation(): number {
  // A missing or unreadable value gives 0 or NaN, neither of which is above 0, so the wait starts
  // now and is stored. With a start at 1,000,000 and the clock at 1,240,000, 360,000 ms are left;
  // past the ten minutes it is 0 and not negative.
  const stored = Number(readLocalStorage(START_KEY));
  const start = stored > 0 ? stored : currentTimeMs();
  if (start !== stored) localStorageIfAny()?.setItem(START_KEY, String(start));
  return Math.max(0, start + TIME_TO_LOOK_AROUND_MS - currentTimeMs());
}

/** Who has written for a while without an account learns what one is good for. */
export function GuestBanner(): ReactElement | null {
  const isGuest = useReactive(isSignedOut, [], "isSignedOut");
  // A component of its own, so that the start is stored and the wait begins only for guests.
  return isGuest ? <Invitation /> : null;
}

function Invitation(): ReactElement | null {
  // Passed as a function, so it runs for the first render only and the delay does not shrink with
  // later ones.
  const [delay] = useState(timeUntilInvitation);
  const isDue = useDelayedFlag(delay);
  const [isClosed, setClosed] = useState(readLocalStorage(CLOSED_KEY) !== null);
  if (!isDue || isClosed) return null;
  return (
    <NewsBanner
      icon={LoginIcon}
      text={translate("👋 <bold>Demo mode</bold> — sign up to sync notes & flashcards across devices", {
        bold: (content) => (
          <span key="bold" className="font-semibold">
            {content}
          </span>
        ),
      })}
      action={
        <Button
          kind="primary"
          size="small"
          data-test="Guest Mode Sign Up Button"
          onClick={() => openSignUpPopup({ source: "guestBanner" })}
        >
          {translate("Sign Up Free")}
        </Button>
      }
      onClose={() => {
        // Storage is for the next start; the state below hides the banner now, because writing to
        // storage draws nothing.
        localStorageIfAny()?.setItem(CLOSED_KEY, "true");
        setClosed(true);
      }}
    />
  );
}
