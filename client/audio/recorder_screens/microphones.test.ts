/*
 * Checks the order, names and selection of the microphone list, and which name is read when no
 * listed input matches the choice.
 */
import { expect, test } from "vitest";
import { microphoneOptions, selectedMicrophoneLabel } from "./microphones.ts";

const headset = { deviceId: "h", label: "Headset" };
const system = { deviceId: "default", label: "Default - Built-in" };

test("the input of the system comes first and is selected until another one is", () => {
  // The number counts places in the sorted list, the system input included, so the nameless third
  // one is Microphone 3.
  expect(microphoneOptions([headset, system, { deviceId: "x", label: "" }], null)).toEqual([
    { deviceId: null, label: "System Default", description: "Default - Built-in", selected: true },
    { deviceId: "h", label: "Headset", selected: false },
    { deviceId: "x", label: "Microphone 3", selected: false },
  ]);
});

// For "unplugged" no option is selected and the default input is named. A lone headset has no
// default beside it, so the first input is named.
test.each([
  { devices: [], chosen: null, label: "Built-in Microphone" },
  { devices: [headset, system], chosen: "h", label: "Headset" },
  { devices: [headset, system], chosen: "unplugged", label: "Default - Built-in" },
  { devices: [headset], chosen: null, label: "Headset" },
])("with $chosen of $devices.length inputs one reads $label", ({ devices, chosen, label }) => {
  expect(selectedMicrophoneLabel(devices, chosen)).toBe(label);
});
