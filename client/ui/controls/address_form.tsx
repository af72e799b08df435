/*
 * Holds the typed address and the latest complaint about it as state. Submitting hands the trimmed
 * address to the caller's `onAddress`, and what that answers becomes the error of the field until
 * the next keystroke.
 */
import { type ReactElement, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { WebsiteIcon } from "../icons/icons.ts";
import { Button } from "./button.tsx";
import { TextField } from "./text_field.tsx";

interface AddressFormProps {
  label: string;
  autoFocus?: boolean;
  /** Answers what is wrong with the address, or nothing. */
  onAddress(address: string): string | undefined;
}

/** Asks for something on the web by its address. */
export function AddressForm({ label, autoFocus, onAddress }: AddressFormProps): ReactElement {
  const [address, setAddress] = useState("");
  const [problem, setProblem] = useState<string>();
  return (
    <form
      className="flex items-start gap-2"
      onSubmit={(event) => {
        // Else the browser would send the form itself and load a page.
        event.preventDefault();
        // An answer of undefined takes an earlier problem away too. The text stays in the field
        // either way.
        setProblem(onAddress(address.trim()));
      }}
    >
      <TextField
        autoFocus={autoFocus}
        icon={WebsiteIcon}
        aria-label={label}
        placeholder="https://"
        value={address}
        error={problem}
        onChange={(typed) => {
          setAddress(typed);
          // The complaint was about the text as it stood before this keystroke.
          setProblem(undefined);
        }}
        className="flex-1"
      />
      <Button type="submit" disabled={!address.trim()}>
        {translate("Add")}
      </Button>
    </form>
  );
}
