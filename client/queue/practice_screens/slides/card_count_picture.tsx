/*
 * Puts an animal of the day in place of a given picture. The children are shown instead when no
 * animal is chosen or allowed, or when its image fails to load.
 */
import { type ReactElement, type ReactNode, useState } from "react";
import { translate } from "#client/runtime/translate.ts";
import { currentTimeMs } from "#client/runtime/waiting/app_clock.ts";
import { onlineFlag } from "#client/storage/sync/online.ts";
import { useReactive } from "#client/ui/hooks/use_reactive.ts";
import { launchFacts } from "#libs/shared/launch_facts.ts";
import { isBeautifulQueueDisplayMode } from "../../display_mode.ts";
import { queueSettings } from "../../queue_settings.ts";

/** In place of the picture above a message about cards: in the compact practice it can be an animal, another one each day. */
export function QueueCardCountPicture({ children }: { children: ReactNode }): ReactElement {
  const kind = useReactive(chosenAnimals, [], "QueueCardCountPicture");
  // Holds the kind that failed, not a mere flag, so that another choice in the settings is tried
  // again.
  const [missing, setMissing] = useState<string>();
  if (!kind || kind === missing) return <>{children}</>;
  return (
    <img
      src={animalPictureAddress(kind)}
      alt={translate("{{type}} gif", { type: kind.slice(0, -1) })}
      className="mb-5 h-[140px] rounded-lg object-contain dark:brightness-85"
      onError={() => setMissing(kind)}
    />
  );
}

function chosenAnimals(): string | undefined {
  const kind = queueSettings.GIFsInQueue.get();
  const canBeShown = !!launchFacts.animalPicturesBaseUrl && onlineFlag.getReactive() && !isBeautifulQueueDisplayMode();
  return canBeShown && kind !== "none" ? kind : undefined;
}

const NUM_PICTURES = 20;
const NUM_PICTURES_OF_DOGS = 23;

export function animalPictureAddress(kind: string, host = launchFacts.animalPicturesBaseUrl): string {
  // Numbers start at 0: day 20 gives cat 0, day 23 gives dog 0.
  const index = new Date(currentTimeMs()).getDate() % (kind === "dogs" ? NUM_PICTURES_OF_DOGS : NUM_PICTURES);
  // The folder has the plural, the file name drops its last letter: dogs/dog_2.gif.
  return `${host}/${kind}/${kind.slice(0, -1)}_${index}.gif`;
}
