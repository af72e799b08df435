import { type ReactElement, useEffect, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { CenteredSpinner } from "#client/ui/controls/spinner.tsx";
import { FullWindow } from "#client/ui/display/full_window.tsx";
import { CopyReferenceIcon, RefreshIcon } from "#client/ui/icons/icons.ts";
import { reloadPage, reloadUnlessWordsAreLost } from "../leaving/reload.ts";
import { partsOfPages } from "../needs.ts";
import { router } from "../routes/page_router.ts";
import { setPathToRedirectToAfterLogin } from "../routes/path_after_login.ts";
import { kindOfError } from "./error_kinds.ts";

/** In place of what could not be drawn. What was written is stored apart from the screen, so nothing is lost. */
export function ErrorScreen({ error }: { error: unknown }): ReactElement {
  const [errorId, setErrorId] = useState<string>();
  useEffect(() => {
    // Nobody can be told when even this cannot be loaded.
    import("./error_report.ts").then(({ reportScreenError }) => reportScreenError(error)).then(setErrorId, () => {});
  }, [error]);
  const kind = kindOfError(error);
  if (kind === "download") return <CenteredSpinner label={translate("Finalizing download...")} />;
  if (kind === "notFound") return <Redirect to="Root" />;
  if (kind === "unauthorized" && router.has("SignIn"))
    return <Redirect to="SignIn" label={translate("Unauthorized")} />;
  return (
    <FullWindow title={translate("This could not be shown")}>
      <p>{translate("Your notes are safe. Reload to try again, or go on with another page.")}</p>
      <div className="mt-6 flex flex-wrap justify-center gap-2">
        <Button kind="primary" startEnhancer={RefreshIcon} onClick={reload}>
          {translate("Reload")}
        </Button>
        <Button onClick={() => router.go("Notes")}>{translate("All notes")}</Button>
        <CopyDetailsButton error={error} />
      </div>
      {errorId && (
        <p className="mt-4 select-text text-sm zq-clr-content-tertiary">
          {translate("It was reported under the number {{errorId}}.", { errorId })}
        </p>
      )}
    </FullWindow>
  );
}

/** The rest of the window may be in use: for a recording, say. What asks about that may be missing, too. */
const reload = () => reloadUnlessWordsAreLost("errorScreen").catch(() => reloadPage("errorScreen"));

function Redirect({ to, label }: { to: "Root" | "SignIn"; label?: string }): ReactElement {
  useEffect(() => {
    const { name, path } = router.current();
    // That is where the root leads: going there again would never end.
    if (to === "Root" && name === "Notes") return;
    if (to === "SignIn") setPathToRedirectToAfterLogin(path);
    router.redirect(router.pathFor(to));
  }, [to]);
  return <CenteredSpinner label={label} />;
}

/** For a report to whoever helps. */
export function CopyDetailsButton({ error }: { error: unknown }): ReactElement {
  const [isCopied, setCopied] = useState(false);
  const copy = async () => {
    await navigator.clipboard.writeText(await partsOfPages().debugInfoAfter(error));
    setCopied(true);
  };
  return (
    <Button kind="quiet" startEnhancer={CopyReferenceIcon} onClick={() => void copy()}>
      {isCopied ? translate("Copied") : translate("Copy details")}
    </Button>
  );
}
