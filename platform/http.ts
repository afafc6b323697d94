/** An import would load all that Node.js has for the web's own requests as well, and the first page would wait for it. */
export const { createServer } = process.getBuiltinModule('node:http')
