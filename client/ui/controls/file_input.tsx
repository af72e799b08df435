import type { ReactElement, Ref } from "react";
import { importedFileKinds } from "#client/ui/registries/imported_file_kinds.ts";

interface FileInputProps {
  ref: Ref<HTMLInputElement>;
  onFiles(files: readonly File[]): void;
  "data-test"?: string;
}

/** Opened by a button of its owner. Takes every kind of file from which a source can be made. */
export function FileInput({ onFiles, ...rest }: FileInputProps): ReactElement {
  return (
    <input
      {...rest}
      type="file"
      accept={importedFileKinds
        .all()
        .flatMap(({ endings }) => endings)
        .join()}
      multiple
      hidden
      onChange={({ target }) => {
        const files = [...(target.files ?? [])];
        // The same file can be chosen again.
        target.value = "";
        if (files.length > 0) onFiles(files);
      }}
    />
  );
}
