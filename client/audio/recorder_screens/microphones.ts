import { translate } from "#client/runtime/translate.ts";
import type { AudioInputDevice } from "../recording/recording_session.ts";

/** The input that the system uses has this id beside its own. */
const DEFAULT = "default";

export interface MicrophoneOption {
  /** Nothing for the input that the system uses. */
  deviceId: string | null;
  label: string;
  /** The name of the device that the system uses. */
  description?: string;
  selected: boolean;
}

export function microphoneOptions(
  devices: readonly AudioInputDevice[],
  selectedDeviceId: string | null,
): MicrophoneOption[] {
  const ordered = devices.toSorted((a, b) => Number(b.deviceId === DEFAULT) - Number(a.deviceId === DEFAULT));
  return ordered.map(({ deviceId, label }, index) => {
    const isDefault = deviceId === DEFAULT;
    return {
      deviceId: isDefault ? null : deviceId,
      // Before the first recording a browser tells no names.
      label: isDefault
        ? translate("System Default")
        : label || translate("Microphone {{number, number}}", { number: index + 1 }),
      ...(isDefault && label && { description: label }),
      selected: deviceId === (selectedDeviceId ?? DEFAULT),
    };
  });
}

/** The one that will be heard: a chosen one may be unplugged. */
export function selectedMicrophoneLabel(devices: readonly AudioInputDevice[], selectedDeviceId: string | null): string {
  const selected = microphoneOptions(devices, selectedDeviceId).find((option) => option.selected);
  const heard = devices.find(({ deviceId }) => deviceId === DEFAULT) ?? devices[0];
  return selected?.label || heard?.label || translate("Built-in Microphone");
}
