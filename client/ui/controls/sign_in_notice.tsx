import type { ReactElement } from "react";
import { pages } from "#client/model/decks/needs.ts";
import { translate } from "#client/runtime/translate.ts";
import { closePopup } from "../popups/popup_hosts.ts";
import { Button } from "./button.tsx";
import { EmptyState } from "./empty_state.tsx";

interface SignInNoticeProps {
  title: string;
  /** Where to go on afterwards. */
  redirectTo?: string;
}

/** In place of what only somebody with an account can do. */
export function SignInNotice({ title, redirectTo }: SignInNoticeProps): ReactElement {
  const signIn = async () => {
    await closePopup();
    pages().open("SignIn", {}, redirectTo ? { redirectTo } : undefined);
  };
  return (
    <EmptyState
      title={title}
      action={
        <Button kind="primary" onClick={() => void signIn()}>
          {translate("Sign in")}
        </Button>
      }
    />
  );
}
