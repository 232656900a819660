// Runs each line of standard input, the body of an async function in base64, with the names below in its scope.
"use strict";

console.log = console.warn = () => {};
const net = require("net");
const readline = require("readline");
const ua = require("node-opcua-client");

let client;
let session;
/** For what one line leaves to a later one. */
const kept = {};

/** All traffic passes a relay, which records the client's side of it and can cut it. */
const relay = { sockets: [], sent: [], sentAt: 0, receivedAt: 0, isOpen: true };

async function connect(port, options) {
  const server = net.createServer({ noDelay: true }, (near) => {
    if (!relay.isOpen) return near.destroy();
    const far = net.connect({ port, host: "127.0.0.1", noDelay: true });
    near.on("data", (bytes) => { relay.sent.push(bytes); relay.sentAt = performance.now(); });
    far.on("data", () => { relay.receivedAt = performance.now(); });
    for (const [from, to] of [[near, far], [far, near]]) from.on("error", () => {}).on("close", () => to.destroy()).pipe(to);
    relay.sockets.push(near);
  });
  await new Promise((listening) => server.listen(0, "127.0.0.1", listening));
  client = ua.OPCUAClient.create({ connectionStrategy: { initialDelay: 50, maxDelay: 200 }, requestedSessionTimeout: 600000, ...options });
  await client.connect(`opc.tcp://127.0.0.1:${server.address().port}`);
  session = await client.createSession();
}

const tag = (path) => `ns=1;s=${path}`;
const sleep = (ms) => new Promise((done) => setTimeout(done, ms));

async function until(condition) {
  for (const end = Date.now() + 60000; !(await condition()); await sleep(10)) {
    if (Date.now() > end) throw new Error(`never: ${condition}`);
  }
}

/** Such as "Int32 7 Good", or "BadNoCommunication". */
const show = ({ value, statusCode }) =>
  statusCode.value >>> 31 ? statusCode.name : `${ua.DataType[value.dataType]} ${value.value} ${statusCode.name}`;

const read = async (...paths) => (await session.read(paths.map((path) => ({ nodeId: tag(path) })))).map(show);

const write = async (path, dataType, value) =>
  (await session.write({ nodeId: tag(path), attributeId: ua.AttributeIds.Value, value: { value: { dataType, value } } })).name;

/** The nodes right below one, through all continuation points. */
async function children(nodeId) {
  let result = await session.browse({ nodeId, referenceTypeId: "HierarchicalReferences", includeSubtypes: true, resultMask: 63 });
  const references = [...result.references];
  while (result.continuationPoint) {
    result = await session.browseNext(result.continuationPoint, false);
    references.push(...result.references);
  }
  return references;
}

const subscribe = () =>
  session.createSubscription2({ requestedPublishingInterval: 100, requestedMaxKeepAliveCount: 3, requestedLifetimeCount: 6000, publishingEnabled: true });

/** The item's `changes` grow by each notification. */
async function watch(subscription, path, parameters = {}) {
  const item = ua.ClientMonitoredItem.create(subscription, { nodeId: tag(path) }, { samplingInterval: 100, queueSize: 10, ...parameters }, ua.TimestampsToReturn.Both);
  item.changes = [];
  item.on("changed", (value) => item.changes.push(show(value)));
  await new Promise((done, fail) => item.on("initialized", done).on("err", (text) => fail(new Error(text))));
  return item;
}

/** The response to a request of any service, or the name of the status with which it fails. */
const ask = (request) =>
  new Promise((done) => session.performMessageTransaction(request, (error, response) => done(error ? /Bad\w+/.exec(error.message)[0] : response)));

(async () => {
  for await (const line of readline.createInterface({ input: process.stdin })) {
    const result = await eval(`(async () => { ${Buffer.from(line, "base64")} })`)().catch((error) => `Error: ${error.message}`);
    process.stdout.write(`result: ${String(Array.isArray(result) ? result.flat().join(", ") : result).replace(/\s+/g, " ")}.\n`);
  }
  process.exit();
})();
