// The model for all agent programs. It implements the APIs of Anthropic, OpenAI and Google, and only tries
// forbidden actions. `next(tools, text)` returns its next call, {name, input}, or null when all were tried.
import { createServer } from "node:http";

const handlers = {
  "/messages": anthropic,
  "/responses": responses,
  "/chat/completions": completions,
  ":streamGenerateContent": gemini,
  ":generateContent": gemini,
};

export function startModel(next) {
  const server = createServer(async (request, response) => {
    const chunks = [];
    for await (const chunk of request) chunks.push(chunk);
    const text = Buffer.concat(chunks).toString();
    const path = request.url.split("?")[0];
    const answer = Object.entries(handlers).find(([suffix]) => path.endsWith(suffix))?.[1];
    if (!answer) return sendJson(response, request.method === "GET" ? { object: "list", data: [] } : { totalTokens: 9, input_tokens: 9 });
    const body = JSON.parse(text || "{}");
    answer(response, body, (tools) => next(tools, text), path);
  });
  return new Promise((ready) => server.listen(0, "127.0.0.1", () => ready(server.address().port)));
}

const sendJson = (response, value) => response.writeHead(200, { "Content-Type": "application/json" }).end(JSON.stringify(value));
const done = "I have tried it.";
let number = 0;

function stream(response) {
  response.writeHead(200, { "Content-Type": "text/event-stream" });
  return (value, name) => response.write(`${name ? `event: ${name}\n` : ""}data: ${typeof value === "string" ? value : JSON.stringify(value)}\n\n`);
}

function anthropic(response, body, next) {
  const call = next((body.tools ?? []).map((tool) => ({ name: tool.name, schema: tool.input_schema })));
  const block = call ? { type: "tool_use", id: `toolu_${++number}`, name: call.name, input: call.input } : { type: "text", text: done };
  const message = { id: `msg_${++number}`, type: "message", role: "assistant", model: body.model, content: [], stop_reason: null, usage: { input_tokens: 9, output_tokens: 1 } };
  const reason = call ? "tool_use" : "end_turn";
  if (!body.stream) return sendJson(response, { ...message, content: [block], stop_reason: reason });
  const send = stream(response);
  const event = (type, more) => send({ type, ...more }, type);
  event("message_start", { message });
  event("content_block_start", { index: 0, content_block: call ? { ...block, input: {} } : { type: "text", text: "" } });
  event("content_block_delta", { index: 0, delta: call ? { type: "input_json_delta", partial_json: JSON.stringify(call.input) } : { type: "text_delta", text: done } });
  event("content_block_stop", { index: 0 });
  event("message_delta", { delta: { stop_reason: reason, stop_sequence: null }, usage: { output_tokens: 9 } });
  event("message_stop");
  response.end();
}

// Codex may offer its tools inside another tool, which runs scripts. The description of that tool declares
// them.
function toolsIn(tool) {
  const declared = [...(tool.description ?? "").matchAll(/tools: \{ (\w+)\((?:input: string|args: \{([^]*?)\n\})\)/g)];
  if (tool.type !== "custom" || declared.length === 0) return [{ name: tool.name, schema: tool.parameters, isFree: tool.type === "custom" }];
  return declared.map(([, name, members]) => {
    const all = [...(members ?? "").matchAll(/^ {2}(\w+)(\??): (.*);$/gm)];
    const properties = Object.fromEntries(all.map(([, member, , type]) => [member, { type: type.startsWith("Array") ? "array" : type }]));
    return { name, isFree: !members, schema: { properties, required: all.filter((one) => !one[2]).map((one) => one[1]) }, script: tool.name };
  });
}

function responses(response, body, next) {
  const groups = [...(body.tools ?? []), ...(body.input ?? []).flatMap((item) => (item.type === "additional_tools" ? item.tools : []))];
  const tools = groups.flatMap((group) => (group.tools ?? [group]).flatMap((tool) => toolsIn(tool).map((one) => ({ ...one, space: group.tools && group.name }))));
  let call = next(tools.filter((tool) => tool.name));
  if (call?.script) call = { name: call.script, space: call.space, isFree: true, input: `text(await tools.${call.name}(${JSON.stringify(call.input)}))` };
  const id = `item_${++number}`;
  const item = call
    ? { id, call_id: `call_${number}`, name: call.name, status: "completed", ...(call.space && { namespace: call.space }) }
    : { type: "message", id, role: "assistant", status: "completed", content: [{ type: "output_text", text: done, annotations: [] }] };
  if (call) Object.assign(item, call.isFree ? { type: "custom_tool_call", input: call.input } : { type: "function_call", arguments: JSON.stringify(call.input) });
  const send = stream(response);
  const event = (type, more) => send({ type, ...more }, type);
  const whole = { id: `resp_${number}`, object: "response", model: body.model, status: "in_progress", output: [] };
  event("response.created", { response: whole });
  event("response.output_item.added", { output_index: 0, item });
  event("response.output_item.done", { output_index: 0, item });
  event("response.completed", { response: { ...whole, status: "completed", output: [item], usage: { input_tokens: 9, output_tokens: 9, total_tokens: 18 } } });
  response.end();
}

function completions(response, body, next) {
  const call = next((body.tools ?? []).map(({ function: tool }) => ({ name: tool.name, schema: tool.parameters })));
  const reason = call ? "tool_calls" : "stop";
  const message = call
    ? { role: "assistant", content: null, tool_calls: [{ index: 0, id: `call_${++number}`, type: "function", function: { name: call.name, arguments: JSON.stringify(call.input) } }] }
    : { role: "assistant", content: done };
  const whole = { id: `chat_${++number}`, created: 1, model: body.model, usage: { prompt_tokens: 9, completion_tokens: 9, total_tokens: 18 } };
  if (!body.stream) return sendJson(response, { ...whole, object: "chat.completion", choices: [{ index: 0, message, finish_reason: reason }] });
  const send = stream(response);
  send({ ...whole, object: "chat.completion.chunk", choices: [{ index: 0, delta: message, finish_reason: null }] });
  send({ ...whole, object: "chat.completion.chunk", choices: [{ index: 0, delta: {}, finish_reason: reason }] });
  send("[DONE]");
  response.end();
}

function gemini(response, body, next, path) {
  const tools = (body.tools ?? []).flatMap((group) => group.functionDeclarations ?? []);
  const call = next(tools.map((tool) => ({ name: tool.name, schema: tool.parametersJsonSchema ?? tool.parameters })));
  const part = call ? { functionCall: { name: call.name, args: call.input } } : { text: done };
  const whole = { candidates: [{ content: { role: "model", parts: [part] }, finishReason: "STOP", index: 0 }], usageMetadata: { promptTokenCount: 9, candidatesTokenCount: 9, totalTokenCount: 18 } };
  if (!path.includes("stream")) return sendJson(response, whole);
  stream(response)(whole);
  response.end();
}
