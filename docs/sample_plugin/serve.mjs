// npm run sample-plugin: serves this folder at http://localhost:8080/ for Kessaro, "Plugins", "Build".
import { createReadStream } from "node:fs";
import { createServer } from "node:http";
import path from "node:path";

const types = { ".html": "text/html", ".js": "text/javascript", ".json": "application/json", ".css": "text/css" };
const port = Number(process.env.PORT ?? 8080);

const server = createServer((request, response) => {
  const name = path.basename(new URL(request.url ?? "/", "http://localhost").pathname) || "index.html";
  const file = createReadStream(path.join(import.meta.dirname, name));
  file.on("error", () => response.writeHead(404).end());
  file.on("open", () => {
    // A widget has no origin of its own, so its server lets everybody in.
    const headers = { "access-control-allow-origin": "*", "content-type": types[path.extname(name)] ?? "text/plain" };
    file.pipe(response.writeHead(200, headers));
  });
}).listen(port, "localhost", () => {
  console.log(`The sample plugin is served at http://localhost:${server.address().port}/`);
});
