import { type MouseEvent, type ReactElement, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { Button } from "../controls/button.tsx";
import { ImageTwoIcon } from "../icons/icons.ts";

/** What a conversation knows of the addresses that stand in its answers. */
export interface KnownAddresses {
  /** The person has written it, or allowed it. */
  isKnownUrl(url: string): boolean;
  /** A note or a source has it, too. */
  isNamedUrl(url: string): boolean;
  allowUrl(url: string): void;
}

interface NamedPictureProps {
  url: string;
  alt?: string;
  addresses: KnownAddresses;
  className?: string;
}

/** A picture that only a source has named. Which ones a model shows would tell their host what it has read, so each takes a press. */
export function NamedPicture({ url, alt = "", addresses, className }: NamedPictureProps): ReactElement {
  const [isShown, setShown] = useState(() => addresses.isKnownUrl(url));
  if (isShown) return <img src={url} alt={alt} className={className} />;
  const show = () => {
    addresses.allowUrl(url);
    setShown(true);
  };
  return <ShowPictureButton url={url} onPress={show} />;
}

export function ShowPictureButton({ url, onPress }: { url: string; onPress(): void }): ReactElement {
  const press = (event: MouseEvent) => {
    // It may stand in a link.
    event.preventDefault();
    event.stopPropagation();
    onPress();
  };
  return (
    <Button
      size="small"
      startEnhancer={ImageTwoIcon}
      title={url}
      data-picture-url={url}
      className="max-w-full self-start"
      onClick={press}
    >
      <span className="truncate">{translate("Show picture from {{host}}", { host: URL.parse(url)?.host ?? url })}</span>
    </Button>
  );
}
