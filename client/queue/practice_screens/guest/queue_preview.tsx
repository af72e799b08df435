/*
 * Shows a visitor a column of cards followed by a panel that invites them to sign up. Each card
 * gets its own scrolling box, so a long one can't push the others far down. The buttons of the
 * panel all lead to the shared sign-up function, which remembers the page first.
 */
import type { ReactElement } from "react";
import type { ZibObject } from "#client/model/zib/zib_object.ts";
import { translate } from "#client/runtime/translate.ts";
import { AppleIcon, EmailIcon, GoogleWhiteIcon } from "#client/ui/icons/icons.ts";
import { ZibCardView } from "../../practice/faces/zib_card_view.tsx";
import { signUpAndComeBack } from "./sign_up_slide.tsx";

/** Cards that a visitor can turn over, without grades, and then the way to an account. */
export function QueuePreview({ zibs }: { zibs: readonly ZibObject[] }): ReactElement {
  // With an empty list the panel stands alone.
  return (
    <div className="flex flex-col gap-4">
      {zibs.map((zib) => (
        <div key={zib._id} className="max-h-[30rem] cursor-pointer select-none overflow-y-auto">
          <ZibCardView zib={zib} />
        </div>
      ))}
      <QueuePreviewSignUpPanel />
    </div>
  );
}

function QueuePreviewSignUpPanel(): ReactElement {
  // The ways differ in icon and label, not in what a click does. Labels also serve as React keys
  // and as the buttons' accessible names, so they must stay distinct.
  const ways = [
    { icon: EmailIcon, label: translate("Sign up with your email address") },
    { icon: GoogleWhiteIcon, label: translate("Sign up with Google") },
    { icon: AppleIcon, label: translate("Sign up with Apple") },
  ];
  return (
    <div className="flex flex-col items-center gap-4 py-6 text-center">
      <h2 className="text-balance font-semibold text-lg">
        {translate("Unlock the full experience! Sign up to save your progress, for free.")}
      </h2>
      <div className="flex gap-3">
        {ways.map(({ icon: WayIcon, label }) => (
          <button
            key={label}
            type="button"
            aria-label={label}
            className="grid size-12 place-items-center rounded-md border zq-clr-background-elevated hover:zq-clr-border-accent"
            onClick={() => signUpAndComeBack("QueuePreview")}
          >
            <WayIcon size={20} />
          </button>
        ))}
      </div>
    </div>
  );
}
