/**
 * An import would load all that Node.js has for the web's own requests as well, and take a tenth of the time until the
 * services stand.
 */
export const { createServer, request } = process.getBuiltinModule('node:http')
