// All that stands inside the program itself. What it runs lies beside it, to be read and signed like everything else.
const { createRequire } = require('node:module')
createRequire(process.execPath)('../Resources/app/start.cjs')
