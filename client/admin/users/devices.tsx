import type { ReactElement } from "react";
import { relativeWords } from "#client/ui/display/time_words.ts";
import { type DeviceTracker, devicesIn, ipAddressForDisplay } from "./user_record.ts";

export function DeviceList({ info }: { info: DeviceTracker }): ReactElement {
  const devices = devicesIn(info);
  if (devices.length === 0) return <p className="zq-clr-content-tertiary">No devices.</p>;
  return (
    <ul className="flex flex-col gap-3">
      {devices.map((device) => {
        const lines = [
          ["OS:", device.deviceName],
          ["User Agent:", device.userAgent],
          ["IP:", ipAddressForDisplay(device.ip)],
          ["Device Id:", device.id],
          ["Version:", device.version],
        ];
        return (
          <li key={device.id}>
            <b>{device.platform}</b> on {device.serverType}: {device.lastTime && relativeWords(device.lastTime)}
            {lines.map(([label, value]) => (
              <div key={label} className="break-words text-sm zq-clr-content-secondary">
                {label} {value}
              </div>
            ))}
          </li>
        );
      })}
    </ul>
  );
}
