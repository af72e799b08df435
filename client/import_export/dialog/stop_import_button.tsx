import type { ReactElement } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "#client/ui/controls/button.tsx";
import { useAsyncAction } from "#client/ui/hooks/use_async.ts";
import { stopImports } from "../writing/import_documents.ts";

/** For a window whose changes wait for the end of an import. */
export function StopImportButton(): ReactElement {
  const { isLoading, run } = useAsyncAction(stopImports);
  return (
    <Button size="small" isLoading={isLoading} data-test="import-stop" onClick={run}>
      {translate("Stop the import")}
    </Button>
  );
}
